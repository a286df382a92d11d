import { measureMeshTopology, type MeshTopology } from '@zorlen/gltf';
import type { ExportFile } from '@zorlen/runtime';
import { areClosedParts } from './closed-parts.ts';
import { glbMeshes, type Mesh } from './glb-meshes.ts';
import { stepValidation, type StepValidation } from './step-validation.ts';
import { stlMesh } from './stl-mesh.ts';

/** What an export really holds. */
export type ExportValidation = StepValidation | MeshValidation | GlbValidation;

export type GlbValidation = { readonly units: 'm' } & Partial<MeshValidation>;

export interface MeshValidation {
  readonly meshes: number;
  readonly triangles: number;
  /** Whether every mesh encloses a volume, as printing asks for. */
  readonly closed: boolean;
  /** Edges of one triangle alone, where a mesh is open. */
  readonly openEdges?: number;
  /** Edges of three triangles or more. */
  readonly nonManifoldEdges?: number;
}

/** Looks into the files of formats that can be read without their programs. */
export function validateExport(
  files: readonly Pick<ExportFile, 'name' | 'bytes'>[],
): ExportValidation | undefined {
  const [first] = files;
  switch (first && extensionOf(first)) {
    case 'glb': {
      const meshes = glbMeshes(first!.bytes);
      return { units: 'm', ...(meshes && meshValidation(meshes, measureMeshTopology)) };
    }
    case 'stl': {
      const meshes = files
        .filter((file) => extensionOf(file) === 'stl')
        .map((file) => stlMesh(file.bytes));
      const isReadable = meshes.every((mesh) => mesh !== undefined);
      return isReadable ? meshValidation(meshes, topologyOfParts) : undefined;
    }
    case 'step':
    case 'stp':
      return stepValidation(first!.bytes);
    default:
      return undefined;
  }
}

function extensionOf({ name }: Pick<ExportFile, 'name'>): string {
  return name.slice(name.lastIndexOf('.') + 1).toLowerCase();
}

type Topology = Pick<MeshTopology, 'totalEdges' | 'openBoundaryEdges' | 'nonManifoldEdges'>;

function meshValidation(
  meshes: readonly Mesh[],
  topologyOf: (mesh: Mesh) => Topology,
): MeshValidation {
  const solid = meshes.filter((mesh) => trianglesIn(mesh) > 0);
  const topologies = solid.map(topologyOf);
  const sum = (key: 'openBoundaryEdges' | 'nonManifoldEdges') =>
    topologies.reduce((total, topology) => total + topology[key], 0);
  const [openEdges, nonManifoldEdges] = [sum('openBoundaryEdges'), sum('nonManifoldEdges')];
  return {
    meshes: solid.length,
    triangles: solid.reduce((total, mesh) => total + trianglesIn(mesh), 0),
    closed: topologies.length > 0 && topologies.every(isClosed),
    ...(openEdges > 0 && { openEdges }),
    ...(nonManifoldEdges > 0 && { nonManifoldEdges }),
  };
}

/** An STL file is one mesh, also when it holds several parts. Edges on which they touch are no fault. */
function topologyOfParts(mesh: Mesh): Topology {
  const topology = measureMeshTopology(mesh);
  const { openBoundaryEdges, nonManifoldEdges } = topology;
  const mayTouch = openBoundaryEdges === 0 && nonManifoldEdges > 0;
  return mayTouch && mesh.every(({ positions }) => areClosedParts(positions))
    ? { ...topology, nonManifoldEdges: 0 }
    : topology;
}

/** Whether every edge belongs to two triangles. How these are wound doesn't matter: slicers turn them themselves. */
function isClosed({ totalEdges, openBoundaryEdges, nonManifoldEdges }: Topology): boolean {
  return totalEdges > 0 && openBoundaryEdges === 0 && nonManifoldEdges === 0;
}

function trianglesIn(mesh: Mesh): number {
  return mesh.reduce(
    (total, { positions, indices }) => total + (indices?.length ?? positions.length / 3) / 3,
    0,
  );
}
