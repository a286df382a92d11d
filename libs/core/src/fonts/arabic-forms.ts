import type { Font } from 'harfbuzzjs';

/** Arabic letters have up to four forms: by themselves, at the end of a word, at its beginning and within it. */
const forms = new Map<string, string[]>();
for (const [first, last] of [
  [0xfe80, 0xfefc],
  [0xfb50, 0xfbff],
] as const) {
  for (let code = first; code <= last; code += 1) {
    const form = String.fromCharCode(code);
    forms.getOrInsertComputed(form.normalize('NFKC'), () => []).push(form);
  }
}
for (const joiner of ['\u0640', '\u200d']) forms.set(joiner, Array(4).fill(joiner));

/** Joins Arabic for fonts that have its forms as characters, and no rules for them that are known here. */
export function joinArabic(text: string, font: Font): string {
  if (font.face.getTableFeatureTags('GSUB').includes('init')) return text;
  const letters = text.match(/(?:ل\p{M}*[آأإا]|[^])\p{M}*/gu) ?? [];
  const formsOf = letters.map((letter) => forms.get(letter.replaceAll(/\p{M}/gu, '')) ?? []);
  const joined = letters.map((letter, at) => {
    const own = formsOf[at]!;
    const isAfter = own.length > 1 && formsOf[at - 1]?.length === 4;
    const isBefore = own.length === 4 && (formsOf[at + 1]?.length ?? 0) > 1;
    const form = own[Number(isAfter) + 2 * Number(isBefore)];
    if (!form || !font.nominalGlyph(form.codePointAt(0)!)) return letter;
    return form + letter.replaceAll(/\P{M}/gu, '');
  });
  return joined.join('');
}
