import { getOwn } from '@zorlen/core';

export interface UnitSymbols {
  readonly unit?: string;
  readonly symbol?: string;
  /** The symbols by "default", and by "lang:" with a language tag. */
  readonly symbols?: Readonly<Record<string, string>>;
}

/** The symbol that a field's producer wants its unit to be shown with, or nothing. For forms in several languages. */
export function declaredSymbol(
  { unit, symbol, symbols = {} }: UnitSymbols,
  displayUnit: string,
  locale?: string,
): string | undefined {
  if (displayUnit !== unit) return undefined;
  const language = locale === undefined ? undefined : canonicalTag(locale);
  const localized = Object.entries(symbols).find(
    ([purpose]) =>
      language !== undefined &&
      purpose.startsWith('lang:') &&
      canonicalTag(purpose.slice('lang:'.length)) === language,
  );
  return localized?.[1] ?? getOwn(symbols, 'default') ?? symbol;
}

function canonicalTag(tag: string): string | undefined {
  try {
    return Intl.getCanonicalLocales(tag)[0];
  } catch {
    return undefined; // no language tag
  }
}
