import { constants, deflateRawSync, inflateRawSync } from 'node:zlib';

const BLOCK_LENGTH = 64 * 1024;

/**
 * A list that is only added to and read through, kept as compressed JSON: a large ledger takes a few megabytes this
 * way, and hundreds as records. What is read is a copy, as JSON gives it back.
 */
export class PackedList<Item extends object> implements Iterable<Item> {
  /** Bytes as Latin-1 texts. A small buffer would keep alive the whole pool that it was cut from. */
  readonly #blocks: string[] = [];
  /** The JSON of the items that do not fill a block yet, with commas between. */
  #rest = '';
  #length = 0;

  get length(): number {
    return this.#length;
  }

  push(item: Item): void {
    this.#rest += `${this.#rest && ','}${JSON.stringify(item)}`;
    this.#length += 1;
    if (this.#rest.length < BLOCK_LENGTH) return;
    this.#blocks.push(deflateRawSync(this.#rest, { level: constants.Z_BEST_SPEED }).toString('latin1'));
    this.#rest = '';
  }

  *[Symbol.iterator](): Generator<Item> {
    for (const block of this.#blocks) yield* JSON.parse(`[${inflateRawSync(Buffer.from(block, 'latin1'))}]`);
    yield* JSON.parse(`[${this.#rest}]`);
  }

  toJSON(): Item[] {
    return [...this];
  }
}
