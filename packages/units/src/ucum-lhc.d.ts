// What the provider uses of the unit library, which brings no types of its own.
declare module '@lhncbc/ucum-lhc' {
  export interface Unit {
    readonly magnitude_: number | null;
    readonly dim_: { readonly dimVec_: readonly number[] | null } | null;
    readonly moleExp_: number;
    readonly equivalentExp_: number;
    readonly isSpecial_: boolean;
    readonly isArbitrary_: boolean;
  }

  export class UcumLhcUtils {
    readonly uStrParser_: {
      /** Gives the unit, the code that it was read as, and messages. */
      parseString(code: string, purpose: 'validate'): [Unit | null, string | null, string[]];
    };
    convertUnitTo(
      from: string,
      value: number,
      to: string,
      options: { suggest: boolean },
    ): { status: string; toVal: number | null; msg: string[]; toUnit?: Unit };
  }
}
