/** One of the simulation's computers: a core in its own process, and a look into its database from outside. */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Bridge } from '#bridge/page-bridge';
import type { Device } from '#testing/device';
import type { BankName, MacName } from './plan';

/** As after a power cut, until the log is read again. */
export class NotConnected extends Error {}

export class Mac {
  readonly name: MacName;
  readonly device: Device;
  /** The company's managed client here. */
  readonly mcId: number;
  /** The installation's id, which its requests to the network service carry. */
  readonly id: string;
  #isUp = true;
  #launches = 1;

  constructor(name: MacName, device: Device, mcId: number) {
    this.name = name;
    this.device = device;
    this.mcId = mcId;
    this.id = this.column("SELECT value FROM settings WHERE key = 'device:id'").join();
  }

  get bridge(): Bridge {
    return this.device.bridge;
  }

  get isUp(): boolean {
    return this.#isUp;
  }

  /** Counts the core's processes so far. What is on its way to one of them never reaches the next. */
  get launches(): number {
    return this.#launches;
  }

  /** The managed client through which this device pays at the bank. */
  bankId(bank: BankName): number {
    if (bank === 'portal') return this.mcId;
    const [id] = this.column("SELECT id FROM managed_clients WHERE bank_kind = 'wise'");
    if (!id) throw new NotConnected(`${this.name} has not heard of the connection to Wise.`);
    return Number(id);
  }

  async kill(): Promise<void> {
    this.#isUp = false;
    await this.device.kill();
  }

  async losePower(): Promise<void> {
    this.#isUp = false;
    await this.device.cutPower();
  }

  async backUp(): Promise<void> {
    this.#isUp = false;
    await this.device.backUp();
  }

  async restoreBackup(): Promise<void> {
    this.#isUp = false;
    await this.device.restoreBackup();
  }

  /** Starts it again if it was killed. */
  async wake(): Promise<void> {
    if (this.#isUp) return;
    await this.device.restart();
    this.#isUp = true;
    this.#launches++;
  }

  rows<Row>(query: string): Row[] {
    return this.#read((database) => database.prepare<[], Row>(query).all());
  }

  pairs(query: string): [string, unknown][] {
    return this.#read((database) => database.prepare<[], [string, unknown]>(query).raw().all());
  }

  column(query: string): string[] {
    return this.#read((database) => database.prepare(query).pluck().all().map(String));
  }

  /** Read-only, so that what a killed core left unfinished is still there for its next start. */
  #read<Result>(read: (database: Database.Database) => Result): Result {
    const database = new Database(join(this.device.userData, 'quendrill.db'), { readonly: true });
    try {
      return read(database);
    } finally {
      database.close();
    }
  }
}
