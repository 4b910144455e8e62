/** The process of a second device: a core whose main window's page is played by the test that started it. */
import { join } from 'node:path';
import { setClock } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { cutOffThisProcess, runCore } from './core-run';
import type { Connection, DeviceSetup, FromDevice, ToDevice } from './device-protocol';
import { noteSyncs, systemWriteBack } from './power-cut';
import { ManualTimers } from './timers';

const WRITE_BACK_MS = 30 * SECOND_MS;

const setup: DeviceSetup = JSON.parse(process.argv[2] ?? '');
const tell = (message: FromDevice) => void process.send?.(message);
// The channel closes when the test's process goes, so the device does not outlive it.
process.on('disconnect', () => process.exit());

const timers = new ManualTimers(setup.time);
// Set before the core starts, so that its timers wait on the test's time.
setClock(timers);
const userData = join(setup.folder, 'userData');
await noteSyncs(userData);
const writeBack = systemWriteBack(userData);
let writtenBackAt = setup.time;
const { host, window } = await runCore(setup.folder, { jobs: setup.jobs });
const core = host.windows.bridgeEnd;
if (!core) throw new Error('The core started without a bridge.');
window.send = (text) => tell({ kind: 'bridge', text });

let reconnect: (() => void) | null = null;
function connect(connection: Connection): void {
  // An earlier cut is lifted first, or its undo function would be lost.
  reconnect?.();
  reconnect = connection === 'online' ? null : cutOffThisProcess();
  host.machine.online = connection !== 'offline';
}

process.on('message', (message: ToDevice) => {
  if (message.kind === 'bridge') return core.receive(window, message.text, window.send);
  const { id, command } = message;
  if (command.kind === 'move') {
    // Runs before the timers move, so it comes ahead of anything they write. Moves to 20 and then
    // 30 seconds after the start write back once, at the second; a single jump of 95 seconds also
    // does so once.
    if (command.time - writtenBackAt >= WRITE_BACK_MS) {
      writtenBackAt = command.time;
      writeBack();
    }
    timers.moveTo(command.time);
  }
  if (command.kind === 'pick-files') host.answers.openFiles.push(command.paths);
  if (command.kind === 'connect') connect(command.connection);
  // Promise callbacks already queued run first, so that work the command set off can show in the
  // activity.
  setImmediate(() => tell({ kind: 'done', id, activity: timers.activity() }));
});
tell({ kind: 'ready', greeting: core.greeting(), userData: host.app.path('userData') });
