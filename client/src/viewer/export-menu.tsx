import { Menu, MenuEntry } from '../menu/menu.tsx';
import { formatsFor, type Format } from '../model/offers.ts';
import type { OpenModel } from '../model/open-model.ts';
import { hasQuickLook } from '../quick-look.ts';
import { exportDrawing, exportModel, previewModel } from './exports.ts';
import type { Status } from './status.ts';

interface ExportMenuProps {
  readonly model: OpenModel;
  /** Whether the model that is seen has no thickness. */
  readonly isFlat: boolean;
  /** The drawing that is seen in place of solids. */
  readonly drawing: string | undefined;
  readonly status: Status;
  readonly openPlace: (path: string, line: number) => void;
}

/** The formats that a model can be exported as. Those that few people look for come behind the others. */
export function ExportMenu({ model, isFlat, drawing, status, openPlace }: ExportMenuProps) {
  const formats = formatsFor(model.offers.value.formats, isFlat);
  const others = formats.filter(({ isCommon }) => !isCommon);
  const usdz = hasQuickLook() && formats.find(({ extension }) => extension === 'usdz');
  const entryOf = (format: Format) => (
    <MenuEntry
      key={format.title}
      onChoose={() =>
        void exportModel(model, format, { status, open: (path) => openPlace(path, 1) })
      }
    >
      {format.title}
    </MenuEntry>
  );
  return (
    (drawing !== undefined || formats.length > 0) && (
      <Menu label="Export …" buttonProps={{ class: 'export' }} class="formats">
        {usdz && (
          <MenuEntry onChoose={() => void previewModel(model, usdz, status)}>Quick Look</MenuEntry>
        )}
        {drawing !== undefined &&
          (['svg', 'dxf'] as const).map((to) => (
            <MenuEntry key={to} onChoose={() => void exportDrawing(model, drawing, { to, status })}>
              Drawing ({to.toUpperCase()})
            </MenuEntry>
          ))}
        {formats.filter(({ isCommon }) => isCommon).map(entryOf)}
        {others.length > 0 && (
          <details>
            <summary>More formats</summary>
            {others.map(entryOf)}
          </details>
        )}
      </Menu>
    )
  );
}
