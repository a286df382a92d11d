import type { FaceReference } from './entities.ts';
import type { OfflineFrame } from './frames.ts';
import type { OpenCascadeInstance } from './native-types.ts';
import type { OfflineScene } from './scene.ts';
import type { ShapeScaler } from './shape-scaler.ts';

/** What those who carry out commands use of the engine. */
export interface OfflineEngine {
  readonly oc: OpenCascadeInstance;
  readonly scene: OfflineScene;
  /** Gives the id of something that no command names. */
  readonly mint: () => string;
  sketchFrame: SketchTarget | undefined;
  readonly shapeScaler: ShapeScaler;
  /** Warns the person once about the thing with the id `about`. */
  warn(commandId: string, about: string, message: string): void;
}

/** What sketch mode was entered on. */
export interface SketchTarget {
  readonly frame: OfflineFrame;
  readonly entityId: string;
  readonly onFace?: FaceReference;
}
