/*
 * Defines the two real printers as machines. printerParts makes each definition from the model’s
 * facts and manifest when the module loads, whereas the code for links, sessions, stills and jobs
 * is imported when connect is called. Connecting opens the link first and then hands it to the
 * session.
 */
import { defineConfiguration } from '@zorlen/runtime';
import { defineMachine, machineManifestOf, type MachineDefinition } from '@zorlen/runtime/machines';
import { z } from 'zod';
import { discoverPrinters } from './discovery.ts';
import { defaultWireForm, type BambuModel } from './models/device-values.ts';
import { manifestFacts } from './models/facts.ts';
import {
  bambuManifest,
  bambuSettingsConfiguration,
  bambuSubmissionConfiguration,
} from './models/manifest.ts';

function printerParts(model: BambuModel): MachineDefinition {
  const { providerId: id, identity } = manifestFacts[model];
  // Built once for each model; the definition and its connections start from this same object.
  const manifest = bambuManifest(model, {
    isSimulated: false,
    qualification: { status: 'designed', reason: 'It hasn’t been tried on a real printer yet.' },
    qualifications: [],
  });
  return {
    id,
    name: `Bambu Lab ${identity.displayName}`,
    version: '1.0.0',
    vendor: identity.vendor,
    manifest,
    submissionConfiguration: bambuSubmissionConfiguration,
    bindingConfiguration: defineConfiguration({
      id: `${id}.binding`,
      version: '1',
      schema: z.strictObject({}),
      ui: { version: 1 },
    }),
    settingsConfiguration: bambuSettingsConfiguration,
    discover: (input, services) => discoverPrinters(model, input, services),

    async connect(input, runtime) {
      // Imported side by side; if one import fails, connect rejects before a link is opened.
      const [{ openPrinterLink }, { openBambuSession }, { bambuStillCapture }, jobFacts] =
        await Promise.all([
          import('./transport/printer-link.ts'),
          import('./session/session.ts'),
          import('./transport/stills.ts'),
          import('./job-facts.ts'),
        ]);
      // The link and the session get this same manifest, so they work from one description.
      const owned = machineManifestOf(manifest, bambuSubmissionConfiguration.manifest);
      const { candidate, signal } = input;
      // The link is awaited while the arguments are put together, so no session starts if it can’t
      // be opened.
      return openBambuSession({
        model,
        name: candidate.name,
        manifest: owned,
        link: await openPrinterLink({ input, runtime, manifest: owned }),
        form: defaultWireForm,
        runtime,
        // `reading` is the signal for this one artifact, apart from the `signal` that came with
        // connect.
        readArtifact: (artifact, reading) =>
          jobFacts.prepareBambuArtifact({ artifact, runtime, signal: reading }),
        stillCapture: bambuStillCapture(input, runtime, model),
        signal,
      });
    },
  };
}

export const bambuMachine = defineMachine(printerParts('X1C'));
export const bambuA1MiniMachine = defineMachine(printerParts('A1 mini'));
