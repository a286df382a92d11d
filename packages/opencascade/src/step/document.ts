/*
 * Builds an XCAF document that stores each product's solid once and lets one assembly refer to it
 * through placed components. The label made for a product links the parts of the build: its
 * components point to it, and its named faces are entered below it. An interface that can't be
 * attached throws, so the caller then gets no document at all.
 */
import type {
  TDF_Label,
  TDocStd_Document,
  TopLoc_Location,
  XCAFDoc_ShapeTool,
} from 'replicad-opencascadejs';
import { listDistinctFaces } from '../distinct-faces.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import type { StepProduct } from './products.ts';
import { encodeName } from './step-file.ts';

/** Puts the products into one assembly, in which each copy has a name and a place. */
export function buildDocument(
  oc: OpenCascadeInstance,
  products: readonly StepProduct[],
  frame: TopLoc_Location,
): TDocStd_Document {
  const document = new oc.TDocStd_Document(new oc.TCollection_ExtendedString('XmlOcaf', true));
  oc.XCAFDoc_ShapeTool.SetAutoNaming(false);
  const shapes = oc.XCAFDoc_DocumentTool.ShapeTool(document.Main());
  const assembly = shapes.NewShape();
  // Two products placed once each leave `others` with one entry, so the name is 'assembly'.
  // Without occurrences, `first` is undefined and the name is the same.
  const [first, ...others] = products.flatMap(({ occurrences }) => occurrences);
  // Other programs show a single part under this name.
  setName(oc, assembly, first && others.length === 0 ? first.name : 'assembly');
  for (const product of products) {
    const label = shapes.AddShape(product.shape, false, true);
    setName(oc, label, product.name);
    attachInterfaces(oc, shapes, product, label);
    for (const { name, location } of product.occurrences) {
      // The occurrence's location acts first, then the frame: a shift of 10 along x under a
      // quarter turn about z ends at y = 10.
      const component = shapes.AddComponent(assembly, label, frame.Multiplied(location));
      setName(oc, component, name);
    }
  }
  shapes.UpdateAssemblies();
  return document;
}

function setName(oc: OpenCascadeInstance, label: TDF_Label, name: string): void {
  oc.TDataStd_Name.Set(label, new oc.TCollection_ExtendedString(encodeName(name), true));
}

/** Names the faces of a product's interfaces. */
function attachInterfaces(
  oc: OpenCascadeInstance,
  shapes: XCAFDoc_ShapeTool,
  { name: productName, shape, interfaces }: StepProduct,
  product: TDF_Label,
): void {
  const declared = interfaces.filter((known) => known.kind !== 'datum');
  const faces = declared.length > 0 ? listDistinctFaces(oc, shape) : [];
  for (const { name, faceIndex } of declared) {
    const place = `Metrova interface '${name}' on entry '${productName}'`;
    // An index of -1, from a face that `followFaces` didn't find, gives undefined here too and
    // throws.
    const face = faces[faceIndex];
    if (!face) throw new Error(`${place} references missing faceIndex ${faceIndex}`);
    const label = new oc.TDF_Label();
    if (!shapes.AddSubShape(product, face, label)) {
      throw new Error(`${place}: two interfaces cannot share one face`);
    }
    setName(oc, label, name);
  }
}
