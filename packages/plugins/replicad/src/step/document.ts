/*
 * Turns prepared products into an OpenCascade document that a STEP writer can take. Each product's
 * shape is stored once, and its copies become components of a single assembly that refer to the
 * shape by its label and add a location. Names go through encodeStepName on their way in, and
 * faces that interfaces point to get labels under their product. Datums are passed over here,
 * since they have no face.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type {
  TDF_Label,
  TDocStd_Document,
  TopLoc_Location,
  XCAFDoc_ShapeTool,
} from 'replicad-opencascadejs';
import { listDistinctFaces } from '../interfaces/face-queries.ts';
import type { StepOccurrence, StepProduct } from './products.ts';
import { encodeStepName } from './step-text.ts';

/** Puts the products into one assembly, in which each copy has a name, a place and a colour of its own. */
export function buildDocument(
  oc: OpenCascadeInstance,
  products: readonly StepProduct[],
  frame: TopLoc_Location,
): TDocStd_Document {
  const document = new oc.TDocStd_Document(new oc.TCollection_ExtendedString('XmlOcaf', true));
  oc.XCAFDoc_ShapeTool.SetAutoNaming(false);
  const shapes = oc.XCAFDoc_DocumentTool.ShapeTool(document.Main());
  const colors = oc.XCAFDoc_DocumentTool.ColorTool(document.Main());
  const { XCAFDoc_ColorSurf } = oc.XCAFDoc_ColorType;
  const setColor = (label: TDF_Label, color: StepOccurrence['color']) => {
    if (color) colors.SetColor(label, new oc.Quantity_ColorRGBA(...color), XCAFDoc_ColorSurf);
  };

  const assembly = shapes.NewShape();
  setName(oc, assembly, 'assembly');
  for (const product of products) {
    const { name, shape, occurrences } = product;
    const label = shapes.AddShape(shape, false, true);
    setName(oc, label, name);
    // A copy without a colour would show that of its product, so the product gets one only if
    // every copy has its own. With red and none it stays plain; with red and blue it is red, and
    // the second copy overrides it.
    if (occurrences.every(({ color }) => color)) setColor(label, occurrences[0]?.color);
    attachInterfaces(oc, shapes, product, label);
    for (const { name, location, color } of occurrences) {
      // The copy's own location acts first and the frame after it, so a turn of the axes carries
      // the placed copy about the file's origin.
      const component = shapes.AddComponent(assembly, label, frame.Multiplied(location));
      setName(oc, component, name);
      setColor(component, color);
    }
  }
  shapes.UpdateAssemblies();
  return document;
}

function setName(oc: OpenCascadeInstance, label: TDF_Label, name: string): void {
  oc.TDataStd_Name.Set(label, new oc.TCollection_ExtendedString(encodeStepName(name), true));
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
    const face = faces[faceIndex];
    if (!face) throw new Error(`${place} references missing faceIndex ${faceIndex}`);
    const label = new oc.TDF_Label();
    // The label is filled in by the call, which returns false if the face already has one.
    if (!shapes.AddSubShape(product, face, label)) {
      throw new Error(`${place}: two interfaces cannot share one face`);
    }
    setName(oc, label, name);
  }
}
