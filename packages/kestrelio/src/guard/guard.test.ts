/*
 * Checks guarded kernel steps in the probe worker, in this kernel under a deadline, and without a
 * worker, as well as the bytes that carry bodies between kernels. Spies on the shared `ext` show
 * which kernel did the work and what was freed.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { Box, Cylinder, Sphere, setGuardBooleans, setGuardSeconds } from '../index.ts';
import { _KernelFault } from '../kernel/errors.ts';
import { ext } from '../kernel/module.ts';
import { _decoded, _encoded } from './bundle.ts';
import { _underDeadline, resetGuard } from './guard.ts';

// Settings and spies would otherwise reach the next test: a `deadline_passed` left at true would
// time out later steps that run here under a deadline.
afterEach(() => {
  resetGuard();
  vi.restoreAllMocks();
});

test('a guarded Boolean gives what it gives here, and one that takes too long is ended', () => {
  const here = vi.spyOn(ext, 'boolean');
  setGuardBooleans(true);
  const block = Box(20, 20, 5).colored('red', { faces: Box(20, 20, 5).faces().top() });
  const top = block.faces().top().one();
  const part = block.cut(Cylinder(3, 10));
  // The cylinder takes 3² × π × 5 = 45π out of 20 × 20 × 5 = 2000.
  expect(part.volume).toBeCloseTo(2000 - 45 * Math.PI, 8);
  const [heir] = part.faces().derivedFrom(top);
  expect(heir!.color).toEqual([1, 0, 0]);
  expect(part.edges().newSince(block, Cylinder(3, 10)).length).toBeGreaterThan(0);
  expect(block.merge(Sphere(1)).cells()).toHaveLength(2);

  setGuardSeconds(1e-6);
  const fault = catchFault(() => block.cut(Sphere(3)));
  expect(fault).toMatchObject({ here: false, timedOut: true });
  expect(fault.message).toMatch(
    /^cut: the kernel did not finish within 0.000001 s; the operands may/,
  );
  setGuardSeconds(60);
  expect(block.cut(Sphere(2)).isValid()).toBe(true);
  // The spy sees only this thread's kernel, so no call means that the worker made every Boolean
  // above.
  expect(here).not.toHaveBeenCalled();
  // Zero must be refused, as `_underDeadline` takes it for no limit at all.
  expect(() => setGuardSeconds(0)).toThrow('setGuardSeconds: the time must be positive, got 0');
});

function catchFault(run: () => unknown): _KernelFault {
  try {
    run();
  } catch (error) {
    // Other errors go on up, so that a different failure can't pass for a fault.
    if (error instanceof _KernelFault) return error;
    throw error;
  }
  throw new Error('nothing was thrown');
}

test('a step that goes on past its deadline in this kernel is thrown away', () => {
  const limit = vi.spyOn(ext, 'set_deadline');
  expect(_underDeadline('shell', 0, () => 1)).toBe(1);
  expect(limit).not.toHaveBeenCalled();
  // The inner step shares the outer deadline: its 1 s is never set, and the 0 that clears the
  // limit comes once.
  expect(_underDeadline('shell', 60, () => _underDeadline('inner', 1, () => 2))).toBe(2);
  expect(limit.mock.calls).toEqual([[60], [0]]);

  vi.spyOn(ext, 'deadline_passed').mockReturnValue(true);
  // A failing `drop` must not hide the time-out.
  const drop = vi.fn<(value: string) => void>(() => {
    throw new Error('already gone');
  });
  const late = catchFault(() => _underDeadline('shell', 5, () => 'late', drop));
  expect(late).toMatchObject({ here: true, timedOut: true });
  expect(drop).toHaveBeenCalledWith('late');
  // An ordinary error thrown once the time is over is reported as the time-out too.
  const failed = () => {
    throw new Error('SM_ERR_TIME_OUT');
  };
  expect(catchFault(() => _underDeadline('shell', 5, failed)).reason).toBe(
    'the kernel did not finish within 5 s',
  );
});

test('reads each body of an answer once, and frees all when one is damaged', () => {
  const box = Box(1, 2, 3);
  ext.set_topology_tags(
    box._brep,
    box.faces().map((_, at) => [`face ${at}`]),
    box.edges().map(() => []),
  );
  // Body 0 is referred to twice but read once; body 1 is packed, yet never read, since nothing
  // refers to it.
  const bytes = _encoded({ list: [{ $body: 0 }, { $body: 0 }], word: 'x' }, [
    box._brep,
    Sphere(1)._brep,
  ]);
  const read = vi.spyOn(ext, 'read_brep_from_file');
  const { list, word } = _decoded(bytes) as { list: number[]; word: string };
  expect(word).toBe('x');
  expect(list[0]).toBe(list[1]);
  expect(read).toHaveBeenCalledTimes(1);
  expect(ext.topology_tags(list[0]!)[0][3]).toEqual(['face 3']);

  const both = _encoded([{ $body: 0 }, { $body: 1 }], [box._brep, Sphere(1)._brep]);
  // Body 1 lies last, so this spoils its end and leaves the head and body 0 readable. Body 0 is
  // then the one body to free.
  both.fill(0, both.length - 200);
  const freed = vi.spyOn(ext, 'delete_brep');
  expect(() => _decoded(both)).toThrow('damaged');
  expect(freed).toHaveBeenCalledTimes(1);
});

test('without the files of the worker, steps run here, and the person is told once', async () => {
  // `supervisor.ts` keeps its state in module variables, so the test needs a fresh copy, and the
  // warning handler from the same fresh set.
  vi.resetModules();
  onTestFinished(() => void vi.resetModules()); // or the files that follow in this process would have no worker either
  const { _probeSupervisor, _supervisor } = await import('./supervisor.ts');
  const { setWarningHandler } = await import('../kernel/warnings.ts');
  const warn = vi.fn<(warning: string) => void>();
  setWarningHandler(warn);
  // The reason found here sticks, so the calls below get nothing although they look in the default
  // folder.
  expect(_probeSupervisor('/nowhere')).toBeUndefined();
  expect([_supervisor('shell'), _supervisor('offset')]).toEqual([undefined, undefined]);
  expect(warn.mock.calls).toEqual([
    [
      'shell: no probe worker (_defeature_supervisor-thread.ts is missing next to /nowhere); the kernel steps that can crash (of removeFillets, removeFaces, surfaceFillet, shell, offset, thicken and cells) run in this kernel, without a time limit',
    ],
  ]);
});
