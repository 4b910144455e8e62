/** What the stand-ins keep, in memory and, when there is a file, across restarts. */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { deserialize, serialize } from 'node:v8';
import { type Cancel, systemClock } from '#shared/clock';
import { isRecord } from '#shared/values';

const SAVE_DELAY_MS = 250;

/** In place, because the stand-ins hold on to what they were given. Answers false when the two are not of one kind. */
function refill(held: unknown, saved: unknown): boolean {
  if (held instanceof Map && saved instanceof Map) {
    held.clear();
    for (const [key, value] of saved) held.set(key, value);
  } else if (held instanceof Set && saved instanceof Set) {
    held.clear();
    for (const value of saved) held.add(value);
  } else if (Array.isArray(held) && Array.isArray(saved)) {
    held.splice(0, held.length, ...saved);
  } else if (isRecord(held) && isRecord(saved) && held.constructor === Object) {
    for (const [name, value] of Object.entries(saved)) {
      if (!refill(held[name], value)) held[name] = value;
    }
  } else {
    return false;
  }
  return true;
}

export class KeptState {
  readonly #file: string | undefined;
  readonly #parts: Map<string, object>;
  #cancelSave: Cancel | null = null;

  constructor(file?: string) {
    this.#file = file;
    this.#parts = file && existsSync(file) ? deserialize(readFileSync(file)) : new Map();
  }

  keep<State extends object>(name: string, initial: () => State): State {
    const fresh = initial();
    const kept = this.#parts.get(name);
    if (!kept) this.#parts.set(name, fresh);
    // A record saved by an earlier version gains the fields that were added since.
    else if (fresh.constructor === Object) Object.assign(kept, { ...fresh, ...kept });
    // A name has one owner, which is the only one to know its type.
    return this.#parts.get(name) as State;
  }

  restore(file: string): void {
    const saved: Map<string, object> = deserialize(readFileSync(file));
    for (const [name, part] of saved) {
      if (!refill(this.#parts.get(name), part)) this.#parts.set(name, part);
    }
  }

  saveSoon(): void {
    if (this.#file) this.#cancelSave ??= systemClock.schedule(SAVE_DELAY_MS, () => this.save(), 'timer');
  }

  save(file = this.#file): void {
    this.#cancelSave?.();
    this.#cancelSave = null;
    if (!file) return;
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(`${file}.new`, serialize(this.#parts), { mode: 0o600 });
    renameSync(`${file}.new`, file);
  }
}
