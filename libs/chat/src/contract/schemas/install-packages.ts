/*
 * Describes the tool that adds, removes and updates npm packages, or installs what package.json
 * declares when no list is given. One call may carry all three lists.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

/**
 * Shared by the three lists, each of which may hold up to 100 names. It stays optional because a
 * call with no arguments is a request of its own, so {} has to pass.
 */
const packageNames = z.array(z.string().min(1)).max(100).optional();

/** Strict, since a call without "add" does something else and says that it went well. */
export const installPackagesInputSchema = z.strictObject({
  add: packageNames.describe(
    'Packages that models shall be able to import, such as "three" or "three@^0.180.0".',
  ),
  remove: packageNames.describe('The names of packages that no model needs any more.'),
  update: packageNames.describe(
    'The names of packages that shall have the newest versions that package.json allows.',
  ),
});

export const installPackagesTool = defineTool({
  name: 'install_packages',
  description:
    'Install npm packages for the models of the project, and pin their versions in package-lock.json. Without ' +
    'arguments it installs what package.json declares, which is also what "run Install" in a model’s problems asks ' +
    'for. Scripts of packages are not run.',
  input: installPackagesInputSchema,
  execution: 'sequential',
  effect: 'design',
  oldResults: 'kept',
  isForOutsideAgents: true,
  procedure: 'installPackages',
});
