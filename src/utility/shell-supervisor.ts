import { enableCompileCache } from 'node:module';

// Each command and each terminal has such a process, and would compile the same code again.
enableCompileCache(process.env['QIV_COMPILE_CACHE_DIR']);

const { serveShellSupervisor } = await import('@zorlen/shell-service/supervisor');
serveShellSupervisor();
