/** A second device: another core in a process of its own, on the same sandbox and the same clock. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import type { CoreEvents, EventName } from '#bridge/events';
import type { Bridge } from '#bridge/page-bridge';
import { decodeCoreMessage, decodePageMessage, encode } from '#bridge/wire';
import { addonEnv } from '#sandbox/addon/env';
import { scriptIn } from '../scripts/lib/bundle';
import type { CoreOptions, World } from './core';
import { layEmptyDatabase } from './database';
import type { Connection, DeviceCommand, DeviceSetup, FromDevice, ToDevice } from './device-protocol';
import { temporaryFolder } from './folder';
import { PageEnd } from './host-windows';
import { cutLog } from './power-cut';
import type { Activity } from './timers';

export interface Device {
  readonly bridge: Bridge;
  readonly userData: string;
  /** The values of each such event that its main window has heard since it last started. */
  events<Name extends EventName>(name: Name): CoreEvents[Name][];
  /** Scripts the answer of its next file dialog. */
  pickFiles(paths: string[]): Promise<void>;
  /** Takes its network away or gives it back. It lasts over a restart. */
  setConnection(connection: Connection): Promise<void>;
  /** Ends its process without warning. Calls in flight reject. */
  kill(): Promise<void>;
  /** Kills it, and takes from its disk what a power cut would. */
  cutPower(): Promise<void>;
  /** Kills it, and keeps a copy of its folder in place of an earlier one. */
  backUp(): Promise<void>;
  /** Kills it, and puts the copy in the place of its folder. Without one, the folder stays. */
  restoreBackup(): Promise<void>;
  /** Kills it if it runs, and starts it on the same folder. `bridge` is new afterwards. */
  restart(): Promise<void>;
}

const ENDED = 'The device has stopped.';
const IDLE: Activity = { requests: 0, working: false, nextDue: Infinity };

class DeviceProcess {
  readonly ready = Promise.withResolvers<{ page: PageEnd; userData: string }>();
  readonly #child: ChildProcess;
  readonly #commands = new Map<number, (activity: Activity) => void>();
  readonly #calls = new Set<number>();
  #page: PageEnd | undefined;
  #lastId = 0;
  #hasEnded = false;
  #errorOutput = '';
  /** What it wrote before it ended of its own accord; null unless it did. */
  crash: string | null = null;

  constructor(setup: DeviceSetup, env: NodeJS.ProcessEnv, bundle: string) {
    this.#child = fork(bundle, [JSON.stringify(setup)], {
      env,
      execArgv: [],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    });
    this.#child.stderr?.on('data', (chunk) => {
      this.#errorOutput += chunk;
    });
    this.#child.on('message', (message: FromDevice) => this.#receive(message));
    this.#child.on('close', (code, signal) => this.#ended(`${signal ?? code}`));
  }

  command(command: DeviceCommand): Promise<Activity> {
    if (this.#hasEnded) return Promise.resolve(IDLE);
    const id = ++this.#lastId;
    this.#send({ kind: 'command', id, command });
    return new Promise((resolve) => this.#commands.set(id, resolve));
  }

  async kill(): Promise<void> {
    if (this.#hasEnded) return;
    this.#child.kill('SIGKILL');
    await once(this.#child, 'close');
  }

  #send(message: ToDevice): void {
    // A send fails only when the process has ended, and `#ended` answers for that.
    this.#child.send(message, () => {});
  }

  #call(text: string): void {
    if (this.#hasEnded) throw new Error(ENDED);
    const message = decodePageMessage(text);
    if (message?.kind === 'request') this.#calls.add(message.id);
    this.#send({ kind: 'bridge', text });
  }

  #receive(message: FromDevice): void {
    if (message.kind === 'ready') {
      this.#page = new PageEnd(message.greeting, (text) => this.#call(text));
      this.ready.resolve({ page: this.#page, userData: message.userData });
    } else if (message.kind === 'done') {
      this.#commands.get(message.id)?.(message.activity);
      this.#commands.delete(message.id);
    } else {
      const sent = decodeCoreMessage(message.text);
      if (sent.kind !== 'event') this.#calls.delete(sent.id);
      this.#page?.receive(message.text);
    }
  }

  #ended(how: string): void {
    this.#hasEnded = true;
    if (!this.#child.killed) this.crash = `ended with ${how}\n${this.#errorOutput}`;
    this.ready.reject(new Error(`The device did not start.\n${this.#errorOutput}`));
    for (const resolve of this.#commands.values()) resolve(IDLE);
    for (const id of this.#calls) this.#page?.receive(encode({ kind: 'failure', id, message: ENDED }));
  }
}

function replaceFolder(folder: string, source: string): void {
  rmSync(folder, { recursive: true, force: true });
  cpSync(source, folder, { recursive: true });
}

/** It is killed when the test ends. One that crashes fails the test. */
export async function startDevice(
  { sandbox, clock }: World,
  { jobs = false, env }: Omit<CoreOptions, 'now'> = {},
): Promise<Device> {
  // Starting it is several times quicker than starting the sources.
  const build = process.env.DEVICE_BUILD ?? '';
  const bundle = await scriptIn(build, 'testing/device-process.ts');
  const addon = { TOLVIK_SOFTWARE_ADDON: await scriptIn(build, 'sandbox/addon/addon.ts') };
  const folder = temporaryFolder();
  layEmptyDatabase(folder);
  const backup = join(folder, 'backup');
  let connection: Connection = 'online';

  async function launch() {
    const child = new DeviceProcess(
      { folder, time: clock.now(), jobs },
      { ...process.env, ...sandbox.env, ...addonEnv(folder), ...addon, ...env },
      bundle,
    );
    onTestFinished(async () => {
      await child.kill();
      expect(child.crash, 'a crash of the second device').toBeNull();
    });
    const ready = await child.ready.promise;
    await child.command({ kind: 'connect', connection });
    clock.join({
      activity: () => child.command({ kind: 'activity' }),
      moveTo: async (time) => void (await child.command({ kind: 'move', time })),
    });
    await clock.settle();
    return { child, ...ready };
  }

  let run = await launch();
  return {
    get bridge() {
      return run.page.bridge;
    },
    userData: run.userData,
    events: (name) => run.page.events(name),
    pickFiles: async (paths) => void (await run.child.command({ kind: 'pick-files', paths })),
    async setConnection(wanted) {
      connection = wanted;
      await run.child.command({ kind: 'connect', connection });
    },
    kill: () => run.child.kill(),
    async cutPower() {
      await run.child.kill();
      cutLog(run.userData);
    },
    async backUp() {
      await run.child.kill();
      replaceFolder(backup, run.userData);
    },
    async restoreBackup() {
      await run.child.kill();
      if (existsSync(backup)) replaceFolder(run.userData, backup);
    },
    async restart() {
      await run.child.kill();
      run = await launch();
    },
  };
}
