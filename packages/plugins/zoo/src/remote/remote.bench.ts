// Aim: a program of 1,600 commands takes at most 0.3 s longer over a socket on the loopback address than without one.
import { fastestOf } from '@zorlen/core/testing';
import { startKernel } from '@zorlen/module-vm/testing';
import { startEngineServer } from '../fixtures/start-engine-server.ts';
import type { ZooNativeHandle } from '../handle.ts';
import { installEngineCredential, zoo } from '../index.ts';

/**
 * Puts 20 posts in a row, 10 apart: index 0 lies at [0, 0], index 121 at [10, 60]. With a radius
 * of 2 they don't touch.
 */
const posts = Array.from({ length: 122 }, (_, index) => {
  const center = `[${(index % 20) * 10}, ${Math.floor(index / 20) * 10}]`;
  return `extrude(circle(startSketchOn(XY), center = ${center}, radius = 2), length = 1)`;
});
const server = await startEngineServer();
/**
 * Without a token the kernel builds offline, with one it uses the server.
 */
const signIn = (token?: string) =>
  installEngineCredential({
    type: 'zoo-proxy-credential',
    url: server.url,
    ...(token !== undefined && { token }),
  });

const files = { 'posts.kcl': posts.join('\n') };
const [offline, remote] = [
  await startKernel<ZooNativeHandle>(zoo(), files),
  await startKernel<ZooNativeHandle>(zoo(), files),
];
/**
 * Both kernels read the same installed credential, so each run installs its own first.
 */
const [direct, overSocket] = await fastestOf(
  () => {
    signIn();
    return offline.evaluate('posts.kcl');
  },
  () => {
    signIn(server.token);
    // Reset for each run, so the number printed is that of the last run and not a sum.
    server.seen.commands = 0;
    return remote.evaluate('posts.kcl');
  },
);
console.log(
  `${server.seen.commands} commands: ${overSocket!.toFixed(0)} ms over a socket, ${direct!.toFixed(0)} ms without`,
);
await remote.dispose();
await server.stop();
