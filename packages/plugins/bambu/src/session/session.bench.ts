// Prints what a printer costs that sends a full report each second.

import { createDriverHarness } from '@zorlen/runtime/machines/testing';
import { simulatorParts } from '../simulator/simulated-printers.ts';
import { BambuSimulator } from '../simulator/simulator.ts';

/**
 * The loop adds up this many reports so that the noise of a single one averages out.
 */
const REPORTS = 5000;
const PRINTERS = 10;

const { connectionServices, discoveryServices } = createDriverHarness();
const simulator = new BambuSimulator({
  model: 'X1C',
  clock: connectionServices.clock,
  speed: 1,
  developerMode: true,
  faults: [],
  cadence: false,
});
const definition = simulatorParts('X1C', { simulator });
const { signal } = new AbortController();
for await (const event of definition.discover({ configuration: {}, signal }, discoveryServices)) {
  if (event.type !== 'found') continue;
  const connection = { secretRef: 'none', serviceTrust: {} };
  const { candidate } = event;
  const session = await definition.connect(
    { candidate, configuration: {}, connection, signal },
    connectionServices,
  );
  const reports = session.observe({ signal })[Symbol.asyncIterator]();
  // The first report comes at once, without a change, so it is taken before the measuring begins.
  await reports.next();

  const before = process.cpuUsage();
  for (let count = 0; count < REPORTS; count += 1) {
    // The next report is asked for before the push, so the session is already waiting when the
    // status comes in.
    const next = reports.next();
    simulator.push();
    await next;
    await session.getDescriptor();
  }
  const { user, system } = process.cpuUsage(before);
  // The processor times are in microseconds: dividing by 1000 gives milliseconds, dividing by the
  // count gives those of one report.
  const milliseconds = (user + system) / 1000 / REPORTS;
  // Only one printer was measured; the others are arithmetic. At 2 ms a report, ten printers take
  // 20 ms of each 1000 ms, which is 2 %.
  const share = (milliseconds * PRINTERS) / 10;
  console.log(`A full report, with writing it     ${milliseconds.toFixed(2)} ms`);
  console.log(`${PRINTERS} printers, one report a second   ${share.toFixed(1)} % of a processor`);
  await session.close();
}
