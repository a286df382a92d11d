// The thread that keeps computed results. The main process starts it with the folder of the databases.

import { serveSqliteComputeStoreWorker } from '@zorlen/compute-store/worker';
import { parentPort } from '@zorlen/desktop-shell/utility';

const [directory = ''] = process.argv.slice(2);
serveSqliteComputeStoreWorker({ directory, parentPort });
