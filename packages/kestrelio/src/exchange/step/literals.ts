import { _shortestText } from '../../values/numbers.ts';

/** A REAL: it always has a point, and its exponent is a plain integer. */
export function _r(value: number): string {
  if (!Number.isFinite(value)) throw new RangeError('non-finite number in STEP output');
  if (value === 0) return '0.';
  const [mantissa, exponent] = _shortestText(value).split('e') as [string, string?];
  if (exponent === undefined) return mantissa;
  return `${mantissa}${mantissa.includes('.') ? '' : '.'}E${Number(exponent)}`;
}

/** A STRING, with everything beyond printable ASCII as hexadecimal codes. */
export function _s(text: string | null | undefined): string {
  const encoded = (text ?? '').replaceAll(/['\\]/g, '$&$&').replaceAll(/[^ -~]+/gu, (run) =>
    run
      .match(/[\0-\uffff]+|[^\0-\uffff]+/gu)!
      .map((alike) => {
        const isWide = alike.codePointAt(0)! > 0xffff;
        const codes = Array.from(alike, (character) =>
          character
            .codePointAt(0)!
            .toString(16)
            .toUpperCase()
            .padStart(isWide ? 8 : 4, '0'),
        );
        return `\\X${isWide ? 4 : 2}\\${codes.join('')}\\X0\\`;
      })
      .join(''),
  );
  return `'${encoded}'`;
}

/** References to instances, as a list. */
export const _refs = (ids: readonly number[]): string => `(${ids.map((id) => `#${id}`).join()})`;

export const _reals = (values: readonly number[]): string => `(${values.map(_r).join()})`;
