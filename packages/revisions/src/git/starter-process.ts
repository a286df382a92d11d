// The small process that starts programs for a large one. It loads little, since each start copies what it has in memory.
import { LastWords } from './last-words.ts';
import type { StarterAnswer, StarterRequest } from './starter.ts';
import { startProgram, type Program, type StartedProgram } from './started-program.ts';

const running = new Map<number, StartedProgram>();

// A terminal sends these to all processes at once, and the large one may have something to finish.
for (const signal of ['SIGHUP', 'SIGINT', 'SIGTERM']) process.on(signal, () => undefined);

process.on('disconnect', () => process.exit()); // the large process has ended
process.on('message', (request: StarterRequest) => {
  if (request.type === 'stop') running.get(request.id)?.stop();
  else void run(request.id, request.program);
});
answer({ type: 'ready' });

async function run(id: number, program: Program): Promise<void> {
  const stdout: Buffer[] = [];
  const stderr = new LastWords();
  try {
    const started = startProgram(program, {
      onOutput: (piece) => stdout.push(piece),
      onError: (piece) => stderr.add(piece),
    });
    running.set(id, started);
    if (started.pid !== undefined) answer({ type: 'started', id, pid: started.pid });
    const exitCode = await started.ended;
    const output = { stdout: Buffer.concat(stdout), stderr: stderr.bytes() };
    answer({ type: 'ended', id, exitCode, ...output });
  } catch (error) {
    const { message } = error as Error;
    answer({ type: 'failed', id, message, details: { ...(error as Error) } });
  } finally {
    running.delete(id);
  }
}

function answer(message: StarterAnswer): void {
  process.send!(message, () => undefined); // nobody hears it once the large process has ended
}
