import type { LinearColor } from '@zorlen/gltf';
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { TDF_Label, TDocStd_Document, TopLoc_Location } from 'replicad-opencascadejs';
import { listDistinctFaces } from '../interfaces/face-queries.ts';
import type { StepProduct } from './products.ts';
import { encodeStepName } from './step-text.ts';

/** Puts the products into one assembly, in which each copy has a name, a place and a colour of its own. */
export function buildDocument(
  oc: OpenCascadeInstance,
  products: readonly StepProduct[],
  frame: TopLoc_Location,
): TDocStd_Document {
  const { XCAFDoc_DocumentTool, XCAFDoc_ShapeTool, TDataStd_Name } = oc;
  const toText = (text: string) => new oc.TCollection_ExtendedString(text, true);
  const setName = (label: TDF_Label, name: string) =>
    TDataStd_Name.Set(label, toText(encodeStepName(name)));

  const document = new oc.TDocStd_Document(toText('XmlOcaf'));
  XCAFDoc_ShapeTool.SetAutoNaming(false);
  const shapes = XCAFDoc_DocumentTool.ShapeTool(document.Main());
  const colors = XCAFDoc_DocumentTool.ColorTool(document.Main());
  const setColor = (label: TDF_Label, [red, green, blue, alpha]: LinearColor) =>
    colors.SetColor(
      label,
      new oc.Quantity_ColorRGBA(red, green, blue, alpha),
      oc.XCAFDoc_ColorType.XCAFDoc_ColorSurf,
    );

  const assembly = shapes.NewShape();
  setName(assembly, 'assembly');
  for (const product of products) {
    const label = shapes.AddShape(product.shape, false, true);
    setName(label, product.name);
    const [first] = product.occurrences;
    if (first?.color && product.occurrences.every(({ color }) => color)) {
      setColor(label, first.color);
    }
    nameInterfaceFaces(product, label);
    for (const { name, location, color } of product.occurrences) {
      const component = shapes.AddComponent(assembly, label, frame.Multiplied(location));
      setName(component, name);
      if (color) setColor(component, color);
    }
  }
  shapes.UpdateAssemblies();
  return document;

  function nameInterfaceFaces({ name, shape, interfaces }: StepProduct, product: TDF_Label): void {
    const wanted = interfaces.filter((known) => known.kind !== 'datum');
    const faces = wanted.length > 0 ? listDistinctFaces(oc, shape) : [];
    for (const { name: interfaceName, faceIndex } of wanted) {
      const place = `Metrova interface '${interfaceName}' on entry '${name}'`;
      const face = faces[faceIndex];
      if (!face) throw new Error(`${place} references missing faceIndex ${faceIndex}`);
      const label = new oc.TDF_Label();
      if (!shapes.AddSubShape(product, face, label)) {
        throw new Error(`${place}: two interfaces cannot share one face`);
      }
      setName(label, interfaceName);
    }
  }
}
