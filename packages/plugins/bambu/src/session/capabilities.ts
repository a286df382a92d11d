/*
 * Narrows what the manifest promises for a model to what one connected printer has.
 * `capabilitiesOf` fits the material system and toolhead to the reported units and nozzle, then
 * lets `qualifiedFor` weigh each action against the firmware. The result is kept per printer under
 * a key of those facts, so callers get the same object until one changes.
 */
import {
  machineCapabilitiesOf,
  type MachineAction,
  type MachineComponent,
  type MachineDescriptor,
  type MachineManifest,
} from '@zorlen/runtime/machines';
import { manifestFacts } from '../models/facts.ts';
import { bambuAmsUnit, bambuExternalUnit, routesOf } from '../models/material-units.ts';
import { bambuNozzle, hardenedSteel } from '../models/nozzles.ts';
import type { BambuPrinter } from './printer.ts';

type Capabilities = MachineDescriptor['capabilities'];

/**
 * Held weakly, so an entry goes when its printer does.
 */
const latest = new WeakMap<BambuPrinter, { readonly key: string; readonly value: Capabilities }>();

/** What this very printer can do: with its AMS units, its nozzle and its firmware. */
export function capabilitiesOf(printer: BambuPrinter): Capabilities {
  const { status, version, options } = printer;
  // Sorted, so that units reported in another order give the same key.
  const units = Array.from(status?.materialUnits.keys() ?? []).toSorted(
    (one, other) => one - other,
  );
  const { nozzleDiameter, nozzleType } = status ?? {};
  // Whatever else the result comes to depend on must join this key, or stale capabilities are
  // returned.
  const key = JSON.stringify([units, nozzleDiameter, nozzleType, version?.firmware]);
  const known = latest.get(printer);
  if (known?.key === key) return known.value; // asked for with every report
  const { manifest, model } = options;
  const components = manifest.components.map((component): MachineComponent => {
    if (component.kind === 'material-system') {
      // With four `amsUnits`, units 0 to 3 stay and higher numbers are dropped. The external unit
      // is always there.
      const present = [
        ...units.filter((unit) => unit < manifestFacts[model].amsUnits).map(bambuAmsUnit),
        bambuExternalUnit,
      ];
      return { ...component, units: present, routes: routesOf(present) };
    }
    if (component.kind === 'toolhead' && nozzleDiameter !== undefined) {
      // The manifest's first nozzle decides only when no type is reported.
      const isHardened =
        nozzleType?.includes('hardened') ?? component.nozzles?.[0]?.material === hardenedSteel;
      return { ...component, nozzles: [bambuNozzle(nozzleDiameter, isHardened)] };
    }
    return component;
  });
  const actions = manifest.actions.map((action) =>
    qualifiedFor(action, manifest, version?.firmware),
  );
  const value = { ...machineCapabilitiesOf(manifest), components, actions };
  latest.set(printer, { key, value });
  return value;
}

/** What was proven on another firmware isn't proven on this one. */
function qualifiedFor(
  action: MachineAction,
  { qualifications }: Pick<MachineManifest, 'qualifications'>,
  firmware: string | undefined,
): MachineAction {
  const { qualification } = action;
  // Unknown firmware leaves the qualification as it is.
  if (qualification.status !== 'qualified' || firmware === undefined) return action;
  const profile = qualifications.find(({ id }) => id === qualification.profileId);
  if (!profile || profile.firmware.includes(firmware)) return action;
  const reason = `Proven on firmware ${profile.firmware.join(', ')}; this printer runs ${firmware}.`;
  return { ...action, qualification: { status: 'designed', reason } };
}
