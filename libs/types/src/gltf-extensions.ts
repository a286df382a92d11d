// Names of the glTF extensions through which packages hand each other CAD meaning.

/** The root extension that ties meshes to CAD components, faces, edges and the model's mechanism. */
export const zorlenTopologyExtension = 'QIV_cad_topology';

/** A remote modelling service's extension with the boundary representation that its meshes come from. */
export const kittyCadBoundaryRepresentationExtension = 'KITTYCAD_boundary_representation';
