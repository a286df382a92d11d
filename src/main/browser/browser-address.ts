const MAX_INPUT_CHARACTERS = 8192;

const searchPages: Readonly<Record<string, string>> = {
  google: 'https://www.google.com/search',
  bing: 'https://www.bing.com/search',
};
const defaultSearchPage = 'https://duckduckgo.com/';

const localAddress = /^(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?(?:\/|$)/i;
const hostAddress = /^(?:[^/:]+\.[^/:]+|localhost|\[[\da-f:]+\])(?::\d+)?(?:\/|$)/i;
const onlyWebAddresses = 'Only http and https web addresses are supported.';

/** Gives the address that a person means by what they typed, which may also be words to search for. */
export function browserAddress(input: string, searchEngine: string): string {
  const text = input.trim();
  if (text === '' || text.length > MAX_INPUT_CHARACTERS || /[\0-\x1f\x7f]/.test(text)) {
    throw new Error('Enter a web address or search term.');
  }
  if (hostAddress.test(text) && !/\s/.test(text)) {
    const url = URL.parse(`${localAddress.test(text) ? 'http' : 'https'}://${text}`);
    if (url && hasCredentials(url)) {
      throw new Error('Enter a web address without a username or password.');
    }
    if (url) return url.href; // "1.2.3.4.5" is none
  } else if (/^[a-z][a-z\d+.-]*:/i.test(text)) {
    return webAddress(text).href;
  }
  const search = new URL(searchPages[searchEngine] ?? defaultSearchPage);
  search.searchParams.set('q', text);
  return search.href;
}

/** Refuses whatever isn't a page of the web, or tells a site who the person is. */
export function webAddress(text: string): URL {
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol) || hasCredentials(url)) {
    throw new Error(onlyWebAddresses);
  }
  return url;
}

function hasCredentials({ username, password }: URL): boolean {
  return username !== '' || password !== '';
}
