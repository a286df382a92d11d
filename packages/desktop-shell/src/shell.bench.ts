// Prints how long a message takes to another process and back, from the main process and from a
// page, and what the others feel while a page gets a very large file.
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { UtilityTask } from './fixtures/play-utility.ts';
import { realStage, utilityEntry } from './fixtures/stages.ts';
import type { PageBridge, ShellPort, Utility } from './index.ts';

const MEBIBYTE = 1024 * 1024;
const rounds = [
  { label: '1 KB', bytes: 1024, count: 3000 },
  { label: '1 MB', bytes: MEBIBYTE, count: 200 },
  { label: '64 MB', bytes: 64 * MEBIBYTE, count: 6 },
];
type Round = (typeof rounds)[number];

const started = performance.now();
/**
 * Text carries no closure. The page gets trip as a declaration and then calls playMeasuringPage
 * with its bridge, so neither function may use an import or a constant of this module.
 */
const stage = await realStage({
  preloadScript: `${trip.toString()}; (${playMeasuringPage.toString()})(qivShell);`,
});
const { shell } = stage;
const [utility, other] = [startUtility(), startUtility()];

const page = await shell.openWindow({ route: '/', preload: stage.preload, arguments: [] });
await heard('started');
console.log(`a page and a utility have started   ${inMilliseconds(performance.now() - started)}`);

for (const round of rounds) report('process to process', round, await echoFromHere(round));
for (const round of rounds) {
  // Each round gets a channel of its own, since the page closes its port after measuring.
  page.post('measure', round, [portTo({ do: 'echo' })]);
  report('page to process', round, (await heard('measured')) as number);
}
await sendLargeFile(200 * MEBIBYTE);
await stage.close();

/** Answers the median time of a round trip in milliseconds. */
async function echoFromHere({ bytes, count }: Round): Promise<number> {
  const port = portTo({ do: 'echo' });
  port.start();
  const message = new Uint8Array(bytes);
  const times: number[] = [];
  // One message is under way at a time, so this measures the delay of a single trip and not how
  // many fit in at once.
  for (let index = 0; index < count; index++) {
    const start = performance.now();
    await new Promise((resolve) => {
      port.once('message', resolve);
      port.postMessage(message);
    });
    times.push(performance.now() - start);
  }
  port.close();
  // Takes the upper middle: index 1500 of 3000 times, index 3 of 6. Without the comparator,
  // numbers would be sorted as text, 10 before 9.
  return times.toSorted((a, b) => a - b)[count >> 1]!;
}

/** Runs in the page as text: the same as above, and a second port that is asked meanwhile. */
function playMeasuringPage(bridge: PageBridge): void {
  bridge.on('measure', async (round, ports) => {
    const { bytes, count } = round as Round;
    const times: number[] = [];
    for (let index = 0; index < count; index++) times.push(await trip(ports[0]!, bytes));
    ports[0]!.close();
    bridge.send('measured', times.toSorted((a, b) => a - b)[count >> 1]);
  });
  bridge.on('receive', async (_value, ports) => {
    const [files, other] = ports as [MessagePort, MessagePort];
    const times: number[] = [];
    const file = new Promise((resolve) => {
      files.addEventListener('message', resolve, { once: true });
      files.start();
    });
    // The file resolves to its event, which is truthy and ends the loop; a finished trip resolves
    // to undefined, and the next one starts. With 8 bytes, a trip shows the waiting and hardly any
    // copying.
    while (!(await Promise.race([file, trip(other, 8).then((time) => void times.push(time))])));
    bridge.send('received', Math.max(...times));
  });
  bridge.send('started', undefined);
}

/** Runs in the page as well. */
async function trip(port: MessagePort, bytes: number): Promise<number> {
  const start = performance.now();
  await new Promise((resolve) => {
    port.addEventListener('message', resolve, { once: true });
    // Needed because addEventListener, unlike onmessage, doesn't start a port. On later trips it
    // has no effect.
    port.start();
    port.postMessage(new Uint8Array(bytes));
  });
  return performance.now() - start;
}

async function sendLargeFile(bytes: number): Promise<void> {
  const loop = monitorEventLoopDelay({ resolution: 1 });
  const before = await residentBytes();
  let most = before;
  const sampling = setInterval(async () => (most = Math.max(most, await residentBytes())), 5);
  loop.enable();
  const start = performance.now();
  // The file comes from the utility whose memory is sampled, the echo from the other one, so that
  // a busy sender can't delay the answers itself.
  page.post('receive', undefined, [portTo({ do: 'post', bytes }), portTo({ do: 'echo' }, other)]);
  const longest = (await heard('received')) as number;
  loop.disable();
  clearInterval(sampling);
  console.log(
    `${bytes / MEBIBYTE} MB from a process to the page   ${inMilliseconds(performance.now() - start)}`,
  );
  console.log(`  longest wait on the page's other port   ${inMilliseconds(longest)}`);
  // The histogram counts in nanoseconds: 12,000,000 is printed as 12 ms.
  console.log(`  longest stop of the main process        ${inMilliseconds(loop.max / 1e6)}`);
  console.log(
    `  memory that the sender took             ${Math.round((most - before) / MEBIBYTE)} MB`,
  );
}

async function residentBytes(): Promise<number> {
  return (await shell.system.residentBytes([utility.pid])).get(utility.pid) ?? 0;
}

function startUtility(): Utility {
  return shell.forkUtility(utilityEntry, { serviceName: 'qiv-bench' });
}

/**
 * Sends one end of a new channel to a utility, together with what it is to do there, and returns
 * the other end. That end can be used here or be passed on to the page, as the rounds do.
 */
function portTo(task: UtilityTask, receiver = utility): ShellPort {
  const { port1, port2 } = shell.createChannel();
  receiver.port.postMessage(task, [port2]);
  return port1;
}

/**
 * Stops listening at the first value, so that each round's call waits for a result of its own.
 */
function heard(channel: string): Promise<unknown> {
  return new Promise((resolve) => {
    const stop = shell.on(channel, (_page, value) => {
      stop();
      resolve(value);
    });
  });
}

/**
 * The bytes count twice, as they go there and back: 1 MB in 4 ms makes 2 / 4 * 1000 = 500 MB/s.
 * Below 1 MB it prints trips instead: 0.2 ms makes 5000/s.
 */
function report(way: string, { label, bytes }: Round, milliseconds: number): void {
  const speed = ((2 * bytes) / MEBIBYTE / milliseconds) * 1000;
  const rate =
    bytes < MEBIBYTE ? `${Math.round(1000 / milliseconds)}/s` : `${Math.round(speed)} MB/s`;
  console.log(`${way}, ${label} there and back`.padEnd(44), inMilliseconds(milliseconds), rate);
}

/**
 * Three decimals below 10 and none from there on: 0.1234 becomes 0.123 ms, 12.6 becomes 13 ms.
 */
function inMilliseconds(value: number): string {
  return `${value.toFixed(value < 10 ? 3 : 0)} ms`;
}
