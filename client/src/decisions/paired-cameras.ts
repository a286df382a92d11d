import { Box3, Vector3 } from 'three';
import type { OrbitCamera } from '../geometry/orbit-camera.ts';

/** A model in a picture of its own. */
export interface PairedModel {
  readonly orbit: OrbitCamera;
  readonly bounds: Box3;
}

/**
 * Has two pictures show their models from the same side and in the same scale. Returns what gives one of them the view of
 * the other, each around the middle of its own model.
 */
export function pairCameras(models: readonly [PairedModel, PairedModel]) {
  const centers = models.map(({ bounds }) => bounds.getCenter(new Vector3()));
  const [size, otherSize] = models.map(({ bounds }) => bounds.getSize(new Vector3()));
  const room = size!.max(otherSize!);
  for (const [index, { orbit }] of models.entries()) {
    orbit.follow(new Box3().setFromCenterAndSize(centers[index]!, room));
    orbit.showAll();
  }
  return (leader: 0 | 1): void => {
    const follower = leader === 0 ? 1 : 0;
    const { pose } = models[leader].orbit;
    const target = pose.target.sub(centers[leader]!).add(centers[follower]!);
    models[follower].orbit.pose = { ...pose, target };
  };
}
