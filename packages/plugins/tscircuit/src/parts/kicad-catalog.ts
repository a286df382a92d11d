/** A footprint of KiCad's libraries that the pack holds, with a model of the part where KiCad has one. */
export interface KicadPackEntry {
  /** The library and the footprint: "Resistor_SMD/R_0402_1005Metric". */
  readonly name: string;
  /** What the circuit compiler calls the footprints of its own that the same parts fit on. */
  readonly footprinters: readonly Footprinter[];
  /**
   * Where the circuit JSON of the footprint lies. The catalogue only works out the address and
   * reads nothing, so a missing file shows up no sooner than someone loads it.
   */
  readonly footprint: URL;
  /**
   * Absent for the footprints in `withoutModel`, so check for it before loading. It is not a
   * promise that the file exists, only that the list names no exception.
   */
  readonly model?: URL;
}

/**
 * One of the compiler's names, with the kind of component it holds for. The kind is needed where a
 * name tells only a size: "0402" stands under a capacitor, an inductor, an LED and a resistor, and
 * only `ftype` tells which of the four footprints is meant. Names such as "res0402" or "soic8" are
 * listed without one.
 */
export interface Footprinter {
  /**
   * The name as a circuit would write it, without the kind and its colon.
   */
  readonly string: string;
  /** Only for this kind of component. */
  readonly ftype?: string;
}

/**
 * The compiler's names by library and footprint, each after the kind of component that it is meant for, if only some
 * are. "kicad/make-pack.ts" makes the files of the pack by this list.
 */
const footprints: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  Button_Switch_SMD: { SW_SPDT_PCM12: '', SW_SPST_PTS810: '', SW_SPST_TL3342: '' },
  Button_Switch_THT: { SW_PUSH_6mm: 'pushbutton' },
  Buzzer_Beeper: { 'Buzzer_12x9.5RM7.6': '' },
  Capacitor_SMD: {
    'CP_Elec_6.3x5.4': '',
    C_0201_0603Metric: 'cap0201 simple_capacitor:0201',
    C_0402_1005Metric: 'cap0402 simple_capacitor:0402',
    C_0603_1608Metric: 'cap0603 simple_capacitor:0603',
    C_0805_2012Metric: 'cap0805 simple_capacitor:0805',
    C_1206_3216Metric: 'cap1206 simple_capacitor:1206',
    C_1210_3225Metric: 'cap1210 simple_capacitor:1210',
    C_1812_4532Metric: 'cap1812 simple_capacitor:1812',
  },
  Capacitor_THT: {
    'CP_Radial_D5.0mm_P2.00mm': 'simple_capacitor:radial_p2',
    'CP_Radial_D8.0mm_P3.50mm': 'simple_capacitor:radial_p3.5',
  },
  Connector_BarrelJack: { BarrelJack_Horizontal: '' },
  Connector_Card: { 'microSD_HC_Hirose_DM3AT-SF-PEJM5': '' },
  Connector_Coaxial: { 'U.FL_Hirose_U.FL-R-SMT-1_Vertical': '' },
  Connector_JST: {
    'JST_PH_B2B-PH-K_1x02_P2.00mm_Vertical': 'jst2_ph',
    'JST_PH_S2B-PH-K_1x02_P2.00mm_Horizontal': '',
    'JST_SH_SM03B-SRSS-TB_1x03-1MP_P1.00mm_Horizontal': 'jst3_sh',
    'JST_SH_SM04B-SRSS-TB_1x04-1MP_P1.00mm_Horizontal': 'jst4_sh',
    'JST_XH_B2B-XH-A_1x02_P2.50mm_Vertical': '',
  },
  'Connector_PinHeader_2.54mm': {
    'PinHeader_1x02_P2.54mm_Vertical': 'pinrow2',
    'PinHeader_1x03_P2.54mm_Vertical': 'pinrow3',
    'PinHeader_1x04_P2.54mm_Vertical': 'pinrow4',
    'PinHeader_1x06_P2.54mm_Vertical': 'pinrow6',
    'PinHeader_1x08_P2.54mm_Vertical': 'pinrow8',
    'PinHeader_1x10_P2.54mm_Vertical': 'pinrow10',
    'PinHeader_2x05_P2.54mm_Vertical': 'pinrow10_rows2 pinrow10_nopinlabels_rows2',
    'PinHeader_2x10_P2.54mm_Vertical': 'pinrow20_rows2 pinrow20_nopinlabels_rows2',
  },
  Connector_USB: { 'USB_C_Receptacle_GCT_USB4105-xx-A_16P_TopMnt_Horizontal': '' },
  Crystal: {
    'Crystal_HC49-U_Vertical': 'hc49',
    'Crystal_SMD_2520-4Pin_2.5x2.0mm': '',
    'Crystal_SMD_3225-4Pin_3.2x2.5mm': '',
  },
  Diode_SMD: {
    D_MiniMELF: 'minimelf',
    D_SMA: 'sma',
    D_SMB: 'smb',
    D_SMC: 'smc',
    'D_SOD-123': 'sod123',
    'D_SOD-123F': 'sod123f',
    'D_SOD-323': 'sod323',
    'D_SOD-523': 'sod523',
  },
  Diode_THT: { 'D_DO-41_SOD81_P10.16mm_Horizontal': 'simple_diode:axial_p10.16mm' },
  Fuse: { Fuse_1206_3216Metric: 'simple_fuse:1206' },
  Inductor_SMD: {
    L_0402_1005Metric: 'simple_inductor:0402',
    L_0603_1608Metric: 'simple_inductor:0603',
    L_0805_2012Metric: 'simple_inductor:0805',
    L_1206_3216Metric: 'simple_inductor:1206',
    'L_Bourns-SRN4018': '',
    L_Bourns_SRN6045TA: '',
  },
  LED_SMD: {
    LED_0402_1005Metric: 'led0402 simple_led:0402 simple_led:diode0402',
    LED_0603_1608Metric: 'led0603 simple_led:0603 simple_led:diode0603',
    LED_0805_2012Metric: 'led0805 simple_led:0805 simple_led:diode0805',
    LED_1206_3216Metric: 'led1206 simple_led:1206 simple_led:diode1206',
    'LED_WS2812B_PLCC4_5.0x5.0mm_P3.2mm': '',
  },
  LED_THT: { 'LED_D3.0mm': '', 'LED_D5.0mm': '' },
  Package_DFN_QFN: {
    'QFN-16-1EP_3x3mm_P0.5mm_EP1.7x1.7mm': 'qfn16',
    'QFN-20-1EP_4x4mm_P0.5mm_EP2.5x2.5mm': 'qfn20',
    'QFN-24-1EP_4x4mm_P0.5mm_EP2.6x2.6mm': 'qfn24',
    'QFN-32-1EP_5x5mm_P0.5mm_EP3.45x3.45mm': 'qfn32',
    'QFN-56-1EP_7x7mm_P0.4mm_EP3.2x3.2mm': 'qfn56',
  },
  Package_DIP: {
    'DIP-8_W7.62mm': 'dip8',
    'DIP-14_W7.62mm': 'dip14',
    'DIP-16_W7.62mm': 'dip16',
  },
  Package_QFP: {
    'LQFP-48_7x7mm_P0.5mm': 'lqfp48 qfp48',
    'LQFP-64_10x10mm_P0.5mm': 'lqfp64 qfp64',
    'TQFP-32_7x7mm_P0.8mm': 'tqfp32 qfp32',
    'TQFP-44_10x10mm_P0.8mm': 'tqfp44 qfp44',
  },
  Package_SO: {
    'MSOP-8_3x3mm_P0.65mm': 'msop8',
    'MSOP-10_3x3mm_P0.5mm': 'msop10',
    'SOIC-8_3.9x4.9mm_P1.27mm': 'soic8 sop8',
    'SOIC-14_3.9x8.7mm_P1.27mm': 'soic14',
    'SOIC-16_3.9x9.9mm_P1.27mm': 'soic16',
    'TSSOP-8_4.4x3mm_P0.65mm': 'tssop8',
    'TSSOP-14_4.4x5mm_P0.65mm': 'tssop14',
    'TSSOP-16_4.4x5mm_P0.65mm': 'tssop16',
    'TSSOP-20_4.4x6.5mm_P0.65mm': 'tssop20',
  },
  Package_SON: { 'WSON-8-1EP_6x5mm_P1.27mm_EP3.4x4.3mm': '' },
  Package_TO_SOT_SMD: {
    'SOT-23': 'sot23',
    'SOT-23-5': 'sot23_5',
    'SOT-23-6': 'sot23_6',
    'SOT-89-3': 'sot89',
    'SOT-223': 'sot223',
    'SOT-323_SC-70': 'sot323',
    'SOT-363_SC-70-6': 'sot363',
    'TO-252-2': 'to252',
    'TO-263-2': 'to263',
  },
  Package_TO_SOT_THT: { 'TO-220-3_Vertical': 'to220', 'TO-92_Inline': 'to92' },
  RF_Module: { 'ESP32-S3-WROOM-1': '', 'ESP32-WROOM-32': '' },
  Resistor_SMD: {
    R_0201_0603Metric: 'res0201 simple_resistor:0201',
    R_0402_1005Metric: 'res0402 simple_resistor:0402',
    R_0603_1608Metric: 'res0603 simple_resistor:0603',
    R_0805_2012Metric: 'res0805 simple_resistor:0805',
    R_1206_3216Metric: 'res1206 simple_resistor:1206',
    R_1210_3225Metric: 'res1210 simple_resistor:1210',
    R_2010_5025Metric: 'res2010 simple_resistor:2010',
    R_2512_6332Metric: 'res2512 simple_resistor:2512',
  },
  Resistor_THT: {
    'R_Axial_DIN0207_L6.3mm_D2.5mm_P10.16mm_Horizontal': 'axial_p10.16mm axial_p10mm',
  },
  TerminalBlock_Phoenix: {
    'TerminalBlock_Phoenix_MKDS-1_5-2-5.08_1x02_P5.08mm_Horizontal': '',
    'TerminalBlock_Phoenix_MKDS-1_5-3-5.08_1x03_P5.08mm_Horizontal': '',
  },
};

/** KiCad's libraries have no model of these parts. */
const withoutModel = new Set([
  'Button_Switch_SMD/SW_SPST_PTS810',
  'Connector_BarrelJack/BarrelJack_Horizontal',
  'Connector_Card/microSD_HC_Hirose_DM3AT-SF-PEJM5',
  'Connector_JST/JST_SH_SM03B-SRSS-TB_1x03-1MP_P1.00mm_Horizontal',
  'Connector_JST/JST_SH_SM04B-SRSS-TB_1x04-1MP_P1.00mm_Horizontal',
  'Crystal/Crystal_SMD_2520-4Pin_2.5x2.0mm',
  'Package_DFN_QFN/QFN-16-1EP_3x3mm_P0.5mm_EP1.7x1.7mm',
  'Package_SON/WSON-8-1EP_6x5mm_P1.27mm_EP3.4x4.3mm',
  'RF_Module/ESP32-S3-WROOM-1',
]);

/**
 * The table above as a flat list, made once on import and in the table's order. Under
 * "Package_SO", the footprint "SOIC-8_3.9x4.9mm_P1.27mm" with the text "soic8 sop8" becomes one
 * entry with two footprinters, not two entries. A footprint whose text is empty still gets its
 * entry, and can be found by its KiCad name though no name of the compiler leads to it. To add a
 * footprint, extend the table, and `withoutModel` too if KiCad has no model of it.
 */
export const kicadCatalog: readonly KicadPackEntry[] = Object.entries(footprints).flatMap(
  ([library, names]) =>
    Object.entries(names).map(([footprint, strings]) => {
      // Serves as the entry's name, as the key in `withoutModel` and as the path of both files, so
      // all of them have to agree letter for letter. A name spelt otherwise in `withoutModel` has
      // no effect, and the entry would get the address of a model after all. As the name goes into
      // a URL unescaped, a "#" or "?" in it would cut the path short.
      const name = `${library}/${footprint}`;
      // Splitting an empty text gives one empty piece, which `filter(Boolean)` drops; it also
      // forgives doubled spaces. The addresses are relative to this module, two folders up and
      // then into "kicad", so they change if the module moves to another depth. Where the
      // condition is false, spreading it adds nothing, and the entry has no `model` key at all
      // instead of one that is undefined.
      return {
        name,
        footprinters: strings.split(' ').filter(Boolean).map(parseFootprinter),
        footprint: new URL(`../../kicad/footprints/${name}.json`, import.meta.url),
        ...(!withoutModel.has(name) && {
          model: new URL(`../../kicad/models/${name}.glb`, import.meta.url),
        }),
      };
    }),
);

/**
 * Reads one piece of a table's text, either a bare name or a kind and a name with a colon between
 * them. The pieces come already split at spaces, so neither part can contain one.
 */
function parseFootprinter(text: string): Footprinter {
  // Reversed, the name comes first whether or not a kind stands before it: "simple_capacitor:0402"
  // gives "0402" and "simple_capacitor", while "soic8" gives "soic8" and undefined. Read from the
  // front, a bare name would land in the place of the kind. With more than one colon, only the
  // last two parts would be kept.
  const [string, ftype] = text.split(':').toReversed() as [string, string?];
  // Leaves the key out for a name that holds for any kind, as the optional `ftype` in the type has
  // it.
  return ftype === undefined ? { string } : { string, ftype };
}
