/*
 * Offers the USD calls of a kernel: listing the layers a text refers to, writing bodies as text,
 * and reading bodies out of a stage. Reading lets the stage code join the layers and find the body
 * prims, then takes each body through decoding, placing, healing and checking before it joins the
 * kernel's bodies. Failures end as notes or as one error, depending on leniency.
 */
import { messageOf } from '@zorlen/core';
import type { BrepId, Rgb } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { composed, identity, type Matrix } from '../placements.ts';
import { decodeBody, encodeBody } from '../bodies/files.ts';
import { heal } from '../bodies/heal.ts';
import { isSound } from '../bodies/native-shapes.ts';
import { transformed } from '../bodies/transform.ts';
import { assetsOf, colorIn, openStage, type UsdLayerRecord } from './stage.ts';
import { type UsdItem, writeUsd } from './write.ts';

/** USD texts, in which prims of the type "BrepArray" hold exact bodies. */
export interface UsdCalls {
  /** The paths of the layers that a layer refers to. */
  usd_assets(text: string): readonly string[];
  usd_text(items: readonly UsdItem[]): string;
  /**
   * The bodies of a stage, whose root comes first. A unit of 0 leaves it to the stage. Unless `lenient`, a body that can't
   * be read ends the whole.
   */
  usd_stage(
    layers: readonly UsdLayerRecord[],
    heal: boolean,
    check: boolean,
    placement: boolean,
    millimetresPerUnit: number,
    lenient: boolean,
  ): {
    readonly bodies: readonly (readonly [brep: BrepId, name: string, color: Rgb | null])[];
    /**
     * Filled only in a lenient call, since otherwise the first such body throws.
     */
    readonly skipped: readonly string[];
    readonly warnings: readonly string[];
    readonly unresolved: readonly string[];
  };
}

export function usdCalls({ oc, bodies }: Kernel): UsdCalls {
  return {
    usd_assets: assetsOf,
    // Bodies are encoded here, so the writer gets plain text, or null for an item that has no
    // body.
    usd_text: (items) =>
      writeUsd(
        items.map((item) => ({
          ...item,
          bodyText:
            item.body === null
              ? null
              : new TextDecoder().decode(encodeBody(oc, bodies.get(item.body), true)),
        })),
      ),
    usd_stage(layers, heals, checks, isPlaced, millimetres, isLenient) {
      const { bodies: found, unresolved, unit } = openStage(layers);
      // A stage unit of 0.01 metres gives a scale of 10 millimetres.
      const scale = millimetres || 1000 * unit;
      const size: Matrix = [scale, 0, 0, 0, 0, scale, 0, 0, 0, 0, scale, 0, 0, 0, 0, 1];
      const read: { brep: number; name: string; color: ReturnType<typeof colorIn> }[] = [];
      const skipped: string[] = [];
      const warnings: string[] = [];
      for (const { path, prim, matrix } of found) {
        try {
          const { body: text, name, color } = prim.attributes;
          if (typeof text !== 'string') {
            throw new TypeError(
              'another program wrote its body; exchange bodies with other programs as STEP files',
            );
          }
          let body = decodeBody(oc, new TextEncoder().encode(text));
          // The replacement is computed before this runs, so the old body is still alive while the
          // new one is made from it.
          const change = (to: typeof body) => {
            body.release();
            body = to;
          };
          // The scale stands outermost, so it stretches the shifts in the prim's matrix too.
          // Without placement only the scale is left.
          const place = composed(size, isPlaced ? matrix : identity);
          if (place.some((entry, at) => entry !== identity[at])) {
            change(transformed(oc, body, place));
          }
          if (heals) change(heal(oc, body));
          // This judges the body as healed, and a faulty one is still returned.
          if (checks && !isSound(oc, body.shape)) {
            warnings.push(`the body ${path} has faults, so modeling with it may fail`);
          }
          const brep = bodies.add(body);
          read.push({ brep, name: typeof name === 'string' ? name : '', color: colorIn(color) });
        } catch (error) {
          // OpenCascade itself broke down, so the bodies after this one can't be read either.
          if (error instanceof Error && error.name === 'RuntimeError') throw error;
          // The inner error code is cut off, as the strict error below puts its own in front.
          const reason = messageOf(error).replace(/^SM_ERR_\w+: /, '');
          const note = `the body ${path} can't be read: ${reason}`;
          if (!isLenient) {
            // A strict call returns no ids when it fails, so the bodies added so far are taken out
            // and released here.
            for (const { brep } of read) bodies.delete(brep)?.release();
            throw new Error(`SM_ERR_INVALID_INPUT: ${note}`, { cause: error });
          }
          skipped.push(note);
        }
      }
      const all = read.map(({ brep, name, color }) => [brep, name, color] as const);
      return { bodies: all, skipped, warnings, unresolved };
    },
  };
}
