/*
 * Walks an entity by its kind and yields the native handles stored in it one at a time, neither
 * copying them nor dropping repeats.
 */
import type { NativeObject } from '@zorlen/opencascade';
import type { OfflineEntity, SolidTables } from './entities.ts';
import { keptArrangement } from './sketch/regions.ts';

/** The native objects that an entity holds. */
export function* nativesOf(entity: OfflineEntity): Iterable<NativeObject> {
  switch (entity.kind) {
    case 'plane':
      return;
    case 'curve':
      yield entity.shape;
      return;
    case 'region':
      yield entity.face;
      yield* entity.curves.values();
      return;
    case 'path': {
      for (const { edge } of entity.segments) yield edge;
      // Holes are entities too, so the recursion yields whatever each of them holds.
      for (const hole of entity.holes) yield* nativesOf(hole);
      const arrangement = keptArrangement(entity);
      // Without an arrangement, this line and the loop after it yield nothing.
      yield* arrangement?.faces ?? [];
      for (const pieces of arrangement?.pieces.values() ?? []) yield* pieces;
      return;
    }
    case 'solid': {
      yield* tableNatives(entity);
      for (const { shape } of entity.features) yield shape;
    }
  }
}

function* tableNatives({ shape, faces, edges }: SolidTables): Iterable<NativeObject> {
  yield shape;
  yield* faces.values();
  yield* edges.values();
}
