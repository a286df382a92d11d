import { userInfo } from 'node:os';
import { sha256Hex } from '@zorlen/core';
import type { Person } from '../contract/provenance.ts';
import { deviceSalt, firstAccountName } from '../records/config-folder.ts';
import { settingIn } from './settings.ts';
import { openGitStore, type GitStoreOptions } from './store.ts';

/** The person at this computer, under the name that their Git knows them by. */
export async function readGitPerson(options: GitStoreOptions): Promise<Person> {
  const store = openGitStore(options);
  const { username } = userInfo();
  const settings = await store.settings().catch(() => []); // they can be unreadable where nothing else fails
  const [name, email] = ['user.name', 'user.email'].map((key) => settingIn(settings, key)?.trim());
  const id = sha256Hex(Buffer.from(`${deviceSalt()}\n${firstAccountName()}`)).slice(0, ID_DIGITS);
  return { kind: 'person', id, name: name || username, ...(email && { email }) };
}

const ID_DIGITS = 32;
