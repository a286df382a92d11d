/*
 * Checks who frees a kernel object and when: its handle, a closing scope, or nobody yet because a
 * body outside still remembers it. The tests make real lines and boxes, and several compare
 * liveHandles() before and after. That counter is shared by the whole module, so only differences
 * count, and handles that outlive their scopes are disposed of by hand.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'vitest';
import { KernelError } from './errors.ts';
import {
  BrepHandle,
  CurveHandle,
  Handle,
  _reachable,
  liveHandles,
  openScope,
  scope,
} from './handles.ts';
import { k } from './module.ts';

const line = () => new CurveHandle(k.create_line_segment([0, 0, 0], [1, 0, 0]));
/**
 * Gives the bare id, which nobody owns until a BrepHandle takes it.
 */
const box = () => k.create_box([0, 0, 0], 1, 1, 1);

describe('a handle', () => {
  test('frees its object once', () => {
    const before = liveHandles();
    const handle = line();
    // Read before disposing, since the handle's own pointer is 0 afterwards.
    const { pointer } = handle;
    assert.equal(liveHandles(), before + 1);
    handle.dispose();
    // A second deletion would also lower the count to one below where it began.
    handle.dispose();
    assert.equal(liveHandles(), before);
    assert.throws(() => k.curve_evaluate(pointer, 0), /SM_ERR_INVALID_INPUT/);
    assert.throws(() => handle.release(), { message: 'the kernel object was disposed' });
  });

  test('hands its object over', () => {
    const handle = line();
    const pointer = handle.release();
    // Releasing empties the handle but deletes nothing, so the curve still answers until its next
    // owner frees it.
    assert.ok(!handle.alive && handle.pointer === 0);
    assert.deepEqual(k.curve_evaluate(pointer, 0), [0, 0, 0]);
    using next = new CurveHandle(pointer);
    // Both handles had the same pointer, but ids only count up.
    assert.ok(next.id > handle.id);
  });

  test('without an object is not alive', () => {
    assert.ok(!new Handle('curve', 0).alive);
  });
});

describe('the handle of a body', () => {
  test('forgets what was found out when it is given another body', () => {
    using handle = new BrepHandle(box());
    const old = handle.brep;
    Object.assign(handle, { sound: 3, imported: true, shells: [[], []] });
    handle.meshes.set('rays', 1);
    // Setting the body it already holds returns early, so nothing is forgotten.
    handle.brep = old;
    assert.equal(handle.sound, 3);
    handle.brep = box();
    // The setter doesn't free the previous body, because the step that replaces one is expected to
    // have done so. Here no step ran, so the test deletes it.
    k.delete_brep(old);
    // What was measured on the old body is reset, but imported stays true, as it also covers
    // bodies made from an imported one.
    assert.deepEqual(
      [handle.sound, handle.shells, handle.meshes.size, handle.imported],
      [0, null, 0, true],
    );
    assert.equal(k.brep_face_count(handle.brep), 6);
  });

  test('refuses to be without one', () => {
    const refusal = { operation: 'kernel', detail: 'operation returned no body', status: null };
    assert.throws(() => new BrepHandle(null), refusal);
    const handle = new BrepHandle(box());
    // The new id is checked before anything changes, so the handle still owns its box and can free
    // it below.
    assert.throws(() => (handle.brep = 0), KernelError);
    handle.dispose();
    assert.throws(() => handle.brep, { message: /the body was disposed/ });
  });
});

test('handles are found wherever a value holds them', () => {
  // Handles without an object will do, because the search doesn't ask whether they are alive.
  const handles = Array.from({ length: 5 }, () => new Handle('curve', 0));
  const [key, member, nested, symbol, hidden] = handles as [Handle, ...Handle[]];
  const value: Record<PropertyKey, unknown> = {
    map: new Map([[key, 1]]),
    set: new Set([member]),
    list: [{ nested }],
    [Symbol('own')]: symbol,
    bytes: new Uint8Array(8),
    // The hidden handle is behind a function and a getter. The search runs neither: it skips
    // functions and reads only the stored values of properties.
    call: () => hidden,
    get computed() {
      return hidden;
    },
  };
  // A cycle, which the search survives by remembering the objects it has seen.
  value['self'] = value;
  assert.deepEqual(_reachable(value), new Set([key, member, nested, symbol]));
});

describe('a scope', () => {
  test('hands on as much as a large drawing holds', () => {
    const before = liveHandles();
    // The inner scope passes its survivors to the outer one singly; spreading this many into one
    // push could overflow the stack.
    const lines = scope(() => scope(() => Array.from({ length: 150_000 }, line)));
    assert.equal(liveHandles(), before + lines.length);
    for (const one of lines) one.dispose();
  });

  test('keeps what is returned, until the surrounding one ends', () => {
    const made: CurveHandle[] = [];
    const make = () => {
      made.push(line());
      return made.at(-1)!;
    };
    // The first line is freed when the inner scope closes. The second is returned and moves to the
    // outer scope, which then returns it along with the third.
    const kept = scope(() => {
      const [inner] = scope(() => {
        make();
        return [make()];
      });
      assert.deepEqual(
        made.map((handle) => handle.alive),
        [false, true],
      );
      return { inner, list: [make()] };
    });
    assert.deepEqual(
      made.map((handle) => handle.alive),
      [false, true, true],
    );
    scope(() => assert.ok(kept.inner?.alive)); // which belongs to no scope any more
    assert.ok(kept.inner?.alive);
    for (const handle of made) handle.dispose();
  });

  test('frees all that a failed operation made', () => {
    const before = liveHandles();
    const fail = () => {
      line();
      throw new RangeError('no');
    };
    assert.throws(() => scope(fail), { message: 'no' });
    assert.equal(liveHandles(), before);
  });

  test('leaves alone what a body outside remembers', () => {
    const body = new BrepHandle(box());
    // Only a number is returned, so the line isn't reached by the result. It survives because its
    // keeper, the body, was made outside the scope.
    const mesh = scope(() => {
      const made = line();
      body.meshes.set('rays', body.keep({ made }));
      return made.id;
    });
    const { made } = body.meshes.get('rays') as { made: CurveHandle };
    assert.ok(made.id === mesh && made.alive);
    made.dispose();
    body.dispose();
  });

  test('frees what only a freed body remembers', () => {
    const before = liveHandles();
    scope(() => {
      const body = new BrepHandle(box());
      // Here the keeper was made in the same scope and doesn't survive itself, so it can't save
      // the line.
      body.keep(line());
    });
    assert.equal(liveHandles(), before);
  });

  test('can span work that waits', async () => {
    const opened = openScope();
    const [kept, dropped] = [line(), line()];
    await Promise.resolve();
    opened.close([kept]);
    // The scope is no longer open, so this does nothing; otherwise, closing without a result would
    // free the kept line.
    opened.close();
    assert.deepEqual([kept.alive, dropped.alive], [true, false]);
    kept.dispose();
  });
});
