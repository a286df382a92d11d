import { askBeforeClosing } from '../leaving.ts';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { formatsFor, type Format } from '../model/offers.ts';
import type { OpenModel } from '../model/open-model.ts';
import { hasQuickLook } from '../quick-look.ts';
import { isPainted } from './drawing-file.ts';
import { askForOptions } from './export-form.tsx';
import { fieldsToAsk, optionFields, rememberOptions } from './export-options.ts';
import { exportDrawing, exportModel, previewModel } from './exports.ts';
import { sightOf } from './picture-sight.ts';
import type { ViewerState } from './state.ts';

interface ExportMenuProps {
  readonly state: ViewerState;
  readonly model: OpenModel;
  /** Whether the model that is seen has no thickness. */
  readonly isFlat: boolean;
  /** The drawing that is seen in place of solids, as SVG. */
  readonly drawing: string | undefined;
  readonly openPlace: (path: string, line: number) => void;
}

/** The formats that a model can be exported as. Those that few people look for come behind the others. */
export function ExportMenu(props: ExportMenuProps) {
  const { state, model, isFlat, drawing, openPlace } = props;
  const { status } = state;
  const formats = formatsFor(model.offers.value.formats, isFlat);
  const others = formats.filter(({ isCommon }) => !isCommon);
  // Whoever has a laser looks for these, and has to learn why they are missing.
  const flatOnly =
    isFlat || drawing
      ? []
      : model.offers.value.formats.filter(({ onlyFor }) => onlyFor === 'flat models');
  // Colleagues with a CAD program ask for this one, and models made of triangles don't have it.
  const lacksStep = !isFlat && !drawing && !formats.some(({ extension }) => extension === 'step');
  const usdz = hasQuickLook() && formats.find(({ extension }) => extension === 'usdz');
  const save = async (format: Format, asked = fieldsToAsk(format)) => {
    if (asked.length > 0) {
      const options = await askForOptions(format, asked);
      if (!options) return;
      rememberOptions(format, options);
    }
    const exporting = exportModel(model, format, {
      status,
      changes: state.pictureChanges,
      // While a drawing is in front, the 3D view may still look at another model.
      findSight: () => (drawing ? undefined : sightOf(state, format)),
      open: (path) => openPlace(path, 1),
    });
    await askBeforeClosing(exporting);
  };
  const entryOf = (format: Format) => {
    const options = optionFields(format);
    const hasOptions = options.length > 0;
    return (
      <div key={format.title} class="row">
        <MenuEntry
          onChoose={() => void save(format)}
          {...(hasOptions && { beside: 'other options' })}
        >
          {format.title}
        </MenuEntry>
        {hasOptions && (
          <button
            type="button"
            role="menuitem"
            title="Choose its options"
            aria-label={`${format.title} with other options`}
            onClick={() => void save(format, options)}
          >
            …
          </button>
        )}
      </div>
    );
  };
  return (
    (drawing !== undefined || formats.length > 0) && (
      <Menu label="Export …" buttonProps={{ class: 'export' }} class="formats">
        {usdz && (
          <MenuEntry onChoose={() => void previewModel(model, usdz, status)}>Quick Look</MenuEntry>
        )}
        {drawing !== undefined &&
          (isPainted(drawing) ? (['svg'] as const) : (['svg', 'dxf'] as const)).map((to) => (
            <MenuEntry
              key={to}
              onChoose={() => {
                const { picture } = state.look.value!.shown.value!;
                void askBeforeClosing(exportDrawing(model, picture, { to, status }));
              }}
            >
              Drawing ({to.toUpperCase()})
            </MenuEntry>
          ))}
        {formats.filter(({ isCommon }) => isCommon).map(entryOf)}
        {others.length > 0 && (
          <details>
            <summary>More formats</summary>
            {others.map(entryOf)}
            {flatOnly.length > 0 && (
              <button type="button" role="menuitem" disabled>
                {flatOnly.map(({ title }) => title).join(', ')}: for flat models
              </button>
            )}
            {lacksStep && (
              <button type="button" role="menuitem" disabled>
                STEP: for solids in replicad
              </button>
            )}
          </details>
        )}
      </Menu>
    )
  );
}
