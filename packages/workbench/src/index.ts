export { defaultLayout, defaultLayoutFor } from './default-layout.ts';
export { isometricDirection, namedDirections, type NamedDirection } from './directions.ts';
export { openTab, removeTab, replaceTab, tabGroupsOf, tabKey } from './layout.ts';
export {
  layoutTabSchema,
  workbenchLayoutCodec,
  workbenchLayoutSchema,
  type LayoutNode,
  type LayoutSplit,
  type LayoutTab,
  type TabGroup,
  type WorkbenchLayout,
} from './layout-record.ts';
export { workbenchPaths } from './paths.ts';
export {
  createRecordCodec,
  maximumRecordBytes,
  type RecordCodec,
  type RecordKind,
  type RecordRead,
} from './record-codec.ts';
export {
  cutPlanes,
  lengthUnits,
  rootFrame,
  vectorSchema,
  viewCameraSchema,
  viewCutSchema,
  viewDisplaySchema,
  viewMeasurementSchema,
  viewPickSchema,
  workbenchViewCodec,
  workbenchViewSchema,
  type CutPlane,
  type LengthUnit,
  type Vector,
  type ViewCamera,
  type ViewCut,
  type ViewMeasurement,
  type ViewPick,
  type WorkbenchView,
} from './view-record.ts';
export {
  capturedFields,
  namedViewFields,
  qivViewDefaults,
  resolveViewSettings,
  type ViewSettings,
} from './view-settings.ts';
