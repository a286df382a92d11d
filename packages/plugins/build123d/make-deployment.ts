// npx node make-deployment.ts FOLDER: makes what the kernel is prepared from, for those who deliver Qiv to computers like this
// one. The folder is named "build123d" and lies in that of QIV_NATIVE_PACKAGES.
import { make } from './src/make-deployment.ts';

const [folder] = process.argv.slice(2);
if (folder === undefined) throw new Error('Name the folder to be written.');
await make(folder, {});
console.log(`The build123d kernel can be prepared from ${folder}.`);
