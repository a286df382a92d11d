/*
 * Checks that the topology and boundary representation extensions keep their data when a file
 * passes through the glTF library. The tests build small GLB or JSON files, read them into a
 * document, write that document again and compare what comes out with what went in. Topologies are
 * also read straight from the written bytes, so that reader and writer do not merely agree with
 * each other. Input that cannot be used has to vanish quietly instead of throwing.
 */
import assert from 'node:assert/strict';
import { Document, WebIO, type GLTF } from '@gltf-transform/core';
import { kittyCadBoundaryRepresentationExtension, zorlenTopologyExtension } from '@zorlen/types';
import { test, vi } from 'vitest';
import type { CadTopologyPayload } from '../cad-topology.ts';
import { readGlbChunks, readGlbJson, writeGlbJson } from '../glb-chunks.ts';
import { addCadTopology, readCadTopology, withCadTopology } from '../topology-extension.ts';
import { createEmptyGlb, writeGlb } from '../write-glb.ts';
import {
  KittyCadBoundaryRepresentation,
  readGltfDocument,
  registerQivGltfExtensions,
  writeGltfDocument,
  ZorlenTopology,
  type KittyCadBrepNode,
  type KittyCadBrepRoot,
  type ZorlenTopologyRoot,
} from './index.ts';

const io = registerQivGltfExtensions(new WebIO());
/**
 * The é takes two bytes in UTF-8, so a length counted in characters would cut the encoded payload
 * short.
 */
const payload: CadTopologyPayload = { schemaVersion: 1, components: [], mechanism: { name: 'é' } };

test('a topology survives reading and writing, whichever form it came in', async () => {
  const referenced = writeGlb(withCadTopology({ nodes: [] }, payload));
  const inline = addCadTopology(createEmptyGlb(), () => payload);
  for (const glb of [referenced, inline]) {
    // The slice starts at offset zero of a buffer of its own, which suits a library that reads
    // 32-bit words in place.
    const document = await io.readBinary(glb.slice());
    assert.deepEqual(topologyOf(document)?.getPayload(), payload);
    const written = await io.writeBinary(document);
    assert.deepEqual(readCadTopology(readGlbChunks(written)!), payload);
    assert.deepEqual(readGlbJson(written).extensionsUsed, [zorlenTopologyExtension]);
  }
});

// Covers the choice in `prewrite`, which takes the queued bytes first and encodes the payload only
// when there are none.
test('a queued encoding is written as it is, until the payload changes', async () => {
  const document = new Document();
  const topology = document.createExtension(ZorlenTopology).createRoot();
  document.getRoot().setExtension(zorlenTopologyExtension, topology);
  topology.setPayload({ from: 'payload' });
  // Has to follow `setPayload`, which drops whatever is queued. The two contents differ on
  // purpose, so that the output tells which one was written.
  topology.setEncodedPayload(new TextEncoder().encode('{"from":"queue"}'));
  const written = async () => readCadTopology(readGlbChunks(await io.writeBinary(document))!);
  assert.deepEqual(await written(), { from: 'queue' });
  topology.setPayload({ from: 'change' });
  assert.equal(topology.getEncodedPayload(), undefined);
  assert.deepEqual(await written(), { from: 'change' });
});

test('a topology that cannot be read counts as none', async () => {
  const glb = writeGlb(withCadTopology({ nodes: [] }, payload));
  const json = readGlbJson(glb);
  // An index past the end, a string and a negative number find no buffer view, while the list and
  // null are no records and are turned away before any lookup.
  const references = [
    { topologyBufferView: 7 },
    { topologyBufferView: 'first' },
    { topologyBufferView: -1 },
    [],
    null,
  ];
  const files = references.map((reference) =>
    writeGlbJson(glb, { ...json, extensions: { [zorlenTopologyExtension]: reference } }),
  );
  const cutOff = structuredClone(json);
  // One byte less cuts the JSON text short, so the view is found but its content cannot be parsed.
  cutOff.bufferViews![0]!.byteLength -= 1;
  for (const file of [...files, writeGlbJson(glb, cutOff)]) {
    assert.equal(readCadTopology(readGlbChunks(file)!), undefined);
    // The library gives null for a missing extension, where `readCadTopology` gives undefined.
    assert.equal(topologyOf(await io.readBinary(file)), null);
  }
});

test('adds a topology to a finished GLB only where there is none', () => {
  const empty = createEmptyGlb();
  // The name is already listed as used although no topology is there. Adding one must not list it
  // twice, and must leave the other extension alone.
  const glb = writeGlbJson(empty, {
    ...readGlbJson(empty),
    extensionsUsed: ['OTHER', zorlenTopologyExtension],
    extensions: { OTHER: 1 },
  });
  const added = addCadTopology(glb, () => payload);
  const { extensions, extensionsUsed } = readGlbJson(added);
  assert.deepEqual(extensions, { OTHER: 1, [zorlenTopologyExtension]: payload });
  assert.deepEqual(extensionsUsed, ['OTHER', zorlenTopologyExtension]);
  // For byte arrays this compares identity: the same array comes back, not an equal copy. That
  // holds when a topology exists, when the callback gives none and when the bytes are no GLB.
  assert.equal(
    addCadTopology(added, () => payload),
    added,
  );
  assert.equal(
    addCadTopology(glb, () => undefined),
    glb,
  );
  const noGlb = new Uint8Array(40);
  assert.equal(
    addCadTopology(noGlb, () => payload),
    noGlb,
  );
});

test('a boundary representation survives reading and writing', async () => {
  // Of the three solids only 2 is carried through. -1 is a number, so its node gets a property
  // whose `getSolid` gives undefined, and '0' is a string, so its node gets no property.
  const json = brepFile({ solids: [{}], deep: { edges: [1] } }, [2, -1, '0']);
  const document = await io.readJSON({ json, resources: {} });
  const root = document.getRoot();
  const brep = root.getExtension<KittyCadBrepRoot>(kittyCadBoundaryRepresentationExtension);
  // Changing what `getPayload` returned must not reach the document, which the comparison of the
  // written extensions proves further down.
  Object.assign(brep?.getPayload() ?? {}, { solids: 'changed' }); // a copy
  assert.deepEqual(
    root.listNodes().map((node) => {
      const property = node.getExtension<KittyCadBrepNode>(kittyCadBoundaryRepresentationExtension);
      return property && [property.getSolid()];
    }),
    [[2], [undefined], null],
  );
  const written = (await io.writeJSON(document)).json;
  assert.deepEqual(written.extensions, json.extensions);
  // The nodes with -1 and '0' come out without extensions, as `write` skips a node that has no
  // solid.
  assert.deepEqual(
    written.nodes?.map(({ extensions }) => extensions),
    [json.nodes?.[0]?.extensions, undefined, undefined],
  );
});

test('a boundary representation that is no record is not carried on', async () => {
  for (const payload of [[], null]) {
    const document = await io.readJSON({ json: brepFile(payload, []), resources: {} });
    assert.equal((await io.writeJSON(document)).json.extensions, undefined);
  }
  // Here the extension is in use but no root was ever attached, so there is nothing to write.
  const document = new Document();
  document.createExtension(KittyCadBoundaryRepresentation);
  assert.equal((await io.writeJSON(document)).json.extensions, undefined);
});

test('an extension that nobody here knows is left out without a warning', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const glb = writeGlbJson(createEmptyGlb(), {
    ...readGlbJson(createEmptyGlb()),
    extensionsUsed: ['EXT_mesh_manifold'],
  });
  // Goes through `readGltfDocument` and not `io`, because `prepareGltfIo` is what sets the silent
  // logger.
  const document = await readGltfDocument(glb);
  assert.equal(readGlbJson(await writeGltfDocument(document, 'glb')).extensionsUsed, undefined);
  assert.deepEqual(warn.mock.calls, []);
});

function topologyOf(document: Document): ZorlenTopologyRoot | null {
  return document.getRoot().getExtension<ZorlenTopologyRoot>(zorlenTopologyExtension);
}

/**
 * Makes one node for each solid, in the same order. Both arguments are loosely typed so that tests
 * can pass malformed values.
 */
function brepFile(payload: unknown, solids: unknown[]): GLTF.IGLTF {
  const name = kittyCadBoundaryRepresentationExtension;
  return {
    asset: { version: '2.0' },
    extensionsUsed: [name],
    extensions: { [name]: payload },
    nodes: solids.map((solid) => ({ extensions: { [name]: { solid } } })),
  };
}
