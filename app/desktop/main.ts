/** The desktop process. What happens in which order stands in `start-app.ts`. */
import { endWithLauncher } from '../platform/launcher';
import { createHost } from './hosts';
import { startApp } from './start-app';

endWithLauncher();
const host = await createHost();
// Not awaited: Electron is ready only once this file has been run to its end.
void startApp(host, () => import('../server'));
