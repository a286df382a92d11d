/** What a person decided about reports to the maker, and where that stands. */
export interface PreferenceAnswer {
  readonly preference: 'on' | 'off' | 'unset';
  readonly explicitOptIn: boolean;
  readonly source: 'env' | 'do-not-track' | 'default' | 'config';
}
