// node make-deployment.ts [FOLDER]: makes what the kernel is prepared from, for computers like this one. Needs Python 3
// with pip, and reaches Python's package index. Without a folder it becomes part of this package.
import { fileURLToPath } from 'node:url';
import { pinWheels } from '@zorlen/native-kernels/packaging';
import { makeDeployment } from './src/make-deployment.ts';

const library = 'build123d==0.13.0';
const own = fileURLToPath(new URL('deployment', import.meta.url));
const [folder = own] = process.argv.slice(2);
const pip = ['/usr/bin/python3', '-m', 'pip'];
await makeDeployment(folder, (sitePackages) => pinWheels(library, { pip, sitePackages }));
console.log(`The build123d kernel can be prepared from ${folder}.`);
