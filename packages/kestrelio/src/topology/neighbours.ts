import { k } from '../kernel/module.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { Edge } from './edge.ts';
import { Face } from './face.ts';
import { type ShapeList, _list } from './shape-list.ts';
import { Vertex } from './vertex.ts';

// Faces know their edges, and edges their corners. The ways back are here.

declare module './vertex.ts' {
  interface Vertex {
    /** The edges of its body that end here. */
    edges(): ShapeList<Edge>;
    /** The faces of its body that meet here. */
    faces(): ShapeList<Face>;
  }
}
declare module './edge.ts' {
  interface Edge {
    /** The faces of its body that meet in it. */
    faces(): ShapeList<Face>;
  }
}

attachMethods(Vertex, {
  edges() {
    const { _owner: owner, _v: vertex } = this;
    return _list(owner && vertex ? k.vertex_edges(vertex).map((e) => Edge._of(owner, e)) : []);
  },

  faces() {
    const faces = this.edges().map((edge) => [...edge.faces()]);
    return _list(new Map(faces.flat().map((face) => [face._f, face])).values());
  },
});

attachMethods(Edge, {
  faces() {
    const { _owner: owner, _e: edge } = this;
    return _list(owner && edge ? k.edge_faces(edge).map((face) => new Face(owner, face)) : []);
  },
});
