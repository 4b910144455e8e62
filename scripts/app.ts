/** `npm run app` runs the app against the real services, with the person's own data and keychain. */
import { bundleForThisRun } from './lib/bundle';
import { runApp } from './lib/run-app';

process.exit(await runApp(await bundleForThisRun()));
