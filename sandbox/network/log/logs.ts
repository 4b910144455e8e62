/** One hash chain of entries for each company. Other families write to it and listen to it through `network.log`. */
import { createPrivateKey, createPublicKey, type KeyObject, randomBytes, sign } from 'node:crypto';
import type { StandInContext } from '#sandbox/frame/stand-in';
import { getOrCreate } from '#shared/collections';
import type { JsonRecord } from '#shared/values';
import { hashHex } from '../crypto';
import type { CompanyCall } from '../network';
import {
  type ChainedEntry,
  chained,
  deviceId,
  type EntryContent,
  entryId,
  GENESIS,
  type SignedEntry,
  signedText,
  sortedJson,
  stateOf,
} from './format';

const ED25519_PKCS8_PREFIX = Buffer.from('302e020100300506032b657004220420', 'hex');
const SERVICE_ACTOR = 'qz:service:network';

interface CompanyLog {
  entries: ChainedEntry[];
  byId: Map<string, ChainedEntry>;
  /** Each object's newest entry. */
  current: Map<string, ChainedEntry>;
}

export interface OwnEntry {
  type: string;
  object: string;
  /** Null for a delete. */
  state: JsonRecord | null;
  /** Left out, the object's next revision. */
  rev?: number;
  blob?: string | null;
  /** The uid of the person in whose name the service writes. */
  personUid?: string;
  /** Plays a device whose key the readers do not know, such as a phone or a colleague's Mac. */
  device?: string;
  /** The service's own reckoning passes over it, as over anything that makes no sense. Devices still read it. */
  isOdd?: boolean;
}

/** An entry that a device sent, with its body read. */
export interface Sent<Entry> {
  entry: Entry;
  state: JsonRecord;
  call: CompanyCall;
}

export interface EntryRefusal {
  code: number;
  message: string;
}

export class Logs {
  /** A family's own checks of an entry that passed the general ones. The first refusal stands. */
  readonly guards: ((sent: Sent<SignedEntry>) => EntryRefusal | null)[] = [];
  /** Told of each entry that a device sent, once it is in the log. The service's own entries are not announced. */
  readonly listeners: ((sent: Sent<ChainedEntry>) => void)[] = [];
  /** Told when all the entries of a call have been taken. */
  readonly afterCall: (() => void)[] = [];
  readonly #logs: Map<string, CompanyLog>;
  readonly #secret: { seed: Buffer };
  readonly #now: () => number;
  #signer: { key: KeyObject; qzid: string; pubkey: string } | null = null;
  /** A long log is asked for its states with almost every call, so what was found lasts until an entry comes. */
  readonly #byType = new WeakMap<CompanyLog, { length: number; types: Map<string, ChainedEntry[]> }>();
  readonly #read = new WeakMap<ChainedEntry, { body: string | null; state: JsonRecord }>();

  constructor(keep: StandInContext['keep'], now: () => number) {
    this.#logs = keep('network.logs', () => new Map());
    this.#secret = keep('network.log-key', () => ({ seed: randomBytes(32) }));
    this.#now = now;
  }

  /** The device that signs the service's own entries. */
  get serviceDevice(): { qzid: string; pubkey: string } {
    const { qzid, pubkey } = this.#ownSigner();
    return { qzid, pubkey };
  }

  /** Oldest first. These are the stored records: a test corrupts an entry by changing it. */
  entries(companyUid: string): readonly ChainedEntry[] {
    return this.#logOf(companyUid).entries;
  }

  head(companyUid: string): { seq: number; hash: string } {
    const { seq = 0, hash = GENESIS } = this.entries(companyUid).at(-1) ?? {};
    return { seq, hash };
  }

  find(companyUid: string, evt: string): ChainedEntry | null {
    return this.#logOf(companyUid).byId.get(evt) ?? null;
  }

  current(companyUid: string, object: string): ChainedEntry | null {
    return this.#logOf(companyUid).current.get(object) ?? null;
  }

  /** The newest state of every object of a type that is not deleted, by object. The states are shared: do not change them. */
  states(companyUid: string, type: string): Map<string, JsonRecord> {
    const live = this.#newestOf(this.#logOf(companyUid), type).filter(({ op }) => op !== 'delete');
    return new Map(live.map((entry) => [entry.object, this.#stateOf(entry)]));
  }

  /** Signs an entry as the service and adds it, unchecked. */
  write(
    companyUid: string,
    { type, object, state, rev, blob = null, personUid, device, isOdd = false }: OwnEntry,
  ): ChainedEntry {
    const signer = this.#ownSigner();
    const body = state && sortedJson(state);
    const content: EntryContent = {
      entity: `qz:entity:${companyUid.toLowerCase()}`,
      object,
      type,
      op: state ? 'upsert' : 'delete',
      rev: rev ?? (this.current(companyUid, object)?.rev ?? 0) + 1,
      body_sha: hashHex(body ?? ''),
      blob,
      at: new Date(this.#now()).toISOString().replace(/\.\d+Z$/, 'Z'),
      actor: personUid ? `qz:person:${personUid}` : SERVICE_ACTOR,
      device: device ?? signer.qzid,
    };
    const sig = sign(null, Buffer.from(signedText(content)), signer.key).toString('base64url');
    return this.append(companyUid, { ...content, evt: entryId(content), sig, body }, isOdd);
  }

  append(companyUid: string, signed: SignedEntry, isOdd = false): ChainedEntry {
    const { entries, byId, current } = this.#logOf(companyUid);
    const head = this.head(companyUid);
    const entry = chained(signed, head.seq + 1, head.hash);
    entries.push(entry);
    byId.set(entry.evt, entry);
    if (!isOdd) current.set(entry.object, entry);
    return entry;
  }

  /** Empties every log, for a test that counts entries from the first. No device may have read one yet. */
  clear(): void {
    this.#logs.clear();
  }

  #newestOf(log: CompanyLog, type: string): ChainedEntry[] {
    const { length } = log.entries;
    let known = this.#byType.get(log);
    if (known?.length !== length) {
      known = { length, types: Map.groupBy(log.current.values(), (entry) => entry.type) };
      this.#byType.set(log, known);
    }
    return known.types.get(type) ?? [];
  }

  /** A test may have changed the body since it was read. */
  #stateOf(entry: ChainedEntry): JsonRecord {
    const known = this.#read.get(entry);
    if (known?.body === entry.body) return known.state;
    const state = stateOf(entry);
    this.#read.set(entry, { body: entry.body, state });
    return state;
  }

  #logOf(companyUid: string): CompanyLog {
    return getOrCreate(this.#logs, companyUid.toLowerCase(), () => ({
      entries: [],
      byId: new Map(),
      current: new Map(),
    }));
  }

  #ownSigner() {
    if (this.#signer) return this.#signer;
    const der = Buffer.concat([ED25519_PKCS8_PREFIX, this.#secret.seed]);
    const key = createPrivateKey({ key: der, format: 'der', type: 'pkcs8' });
    const pubkey = createPublicKey(key).export({ format: 'jwk' }).x ?? '';
    this.#signer = { key, pubkey, qzid: deviceId(pubkey) };
    return this.#signer;
  }
}
