import { serveShellSupervisor } from '@zorlen/shell-service/supervisor';

serveShellSupervisor();
