/*
 * Measures the exact distance between two parts on a STEP export of the model instead of on the
 * shown meshes. The parts are chosen by id but found in the export by name, which is why unique
 * names and unmoved joints are required first. A finding goes to onFound, a failure into the
 * status line.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import type { Part } from '../geometry/shown-model.ts';
import { measureExactly } from '../measure/exact-distance.ts';
import type { Finding } from '../measure/findings.ts';
import { reasonIn } from '../model/issue-list.ts';
import type { OpenModel } from '../model/open-model.ts';
import { reasonOfEnd } from '../model/reason-of-end.ts';
import type { ToolProps } from './cut-tool.tsx';
import { hasMovedJoints } from './motion.ts';

interface SmallestDistanceProps extends ToolProps {
  /** The ids of the parts. */
  readonly between: readonly [string, string];
  readonly onFound: (finding: Finding) => void;
}

/** Offers the exact distance between two parts, for models that can be exported with exact surfaces. */
export function SmallestDistance({ state, solids, between, onFound }: SmallestDistanceProps) {
  const [told, tell] = useState('');
  const work = useRef<AbortController>(undefined);
  // Another build may have the parts elsewhere.
  useEffect(
    () => () => {
      // Runs when the solids change or the component goes away, so a result for the former shapes
      // is dropped.
      work.current?.abort();
      tell('');
    },
    [solids],
  );

  const model = state.model.value!;
  const format = model.offers.value.formats.find(({ extension }) => extension === 'step');
  const [one, other] = between.map((id) => solids.parts.find((part) => part.id === id));
  if (!format || !one || !other) return null;
  const names = [one.name, other.name] as const;
  if (![one, other].every((part) => hasOwnName(part, solids.parts))) {
    return (
      <p class="guide">
        Give both parts names that no other part has, and their smallest distance can be measured.
      </p>
    );
  }
  // The export is asked for with a format alone, so it learns nothing of joints moved in the view.
  if (hasMovedJoints(solids.mechanism, state.options.coordinates.value)) {
    return <p class="guide">Put the joints back to measure the smallest distance.</p>;
  }

  const measure = async () => {
    const end = new AbortController();
    work.current = end;
    tell('Measuring …');
    try {
      const step = await exportStep(model, format);
      const finding = await measureExactly(step, names, end.signal);
      // The export itself doesn't get the signal and may finish after an abort, so this is checked
      // again before anything is reported.
      if (!end.signal.aborted) onFound(finding);
    } catch (error) {
      if (!end.signal.aborted) tell(`It couldn’t be measured. ${reasonOfEnd(error)}`);
    }
  };
  return (
    <>
      <button type="button" disabled={told === 'Measuring …'} onClick={() => void measure()}>
        Smallest distance between {one.name} and {other.name}
      </button>
      <p class="guide" role="status" hidden={told === ''}>
        {told}
      </p>
    </>
  );
}

function hasOwnName({ name }: Part, parts: readonly Part[]): boolean {
  // The part counts itself, so 1 means that no other has its name.
  return parts.filter((part) => part.name === name).length === 1;
}

async function exportStep(
  model: OpenModel,
  format: Parameters<OpenModel['export']>[0],
): Promise<Uint8Array> {
  const exported = await model.export(format);
  if (exported.success) return exported.files[0]!.bytes;
  // Turns reported issues into an exception, so measure handles both kinds of failure in one
  // place.
  throw new Error(reasonIn(exported.issues));
}
