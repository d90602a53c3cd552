/** Entry point of the desktop process. `start-app.ts` has the order of its start. */
import { endWithLauncher } from '../platform/launcher';
import { createHost } from './hosts';
import { startApp } from './start-app';

endWithLauncher();
const host = await createHost();
// Not awaited, because Electron becomes ready only after this module has finished.
void startApp(host, () => import('../server'));
