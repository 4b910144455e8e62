/** The app as `npm start` runs it: the real one, which also shares its newest work when the terminal asks. */
import { systemFolder } from '#host/os/folders';
import '../../src/main';
import { shareEverything } from './share';

// A save dialog that is given a bare name starts in the working directory.
process.chdir(systemFolder('downloads'));
process.on('message', () => void shareEverything().finally(() => process.send?.('shared')));
