/**
 * Random histories of invoices and their papers on two or three Macs, which hear of each other in any order. At rest all hold
 * the same, which is all that its papers tell, and nothing that somebody typed is gone untold. For others:
 * `FIRST=0 N=100 npm run unit -- src/core/documents/histories`.
 */
import { appendFileSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { seedPeople } from '#sandbox/demo/people';
import { range } from '#shared/collections';
import { addDays, MINUTE_MS, SECOND_MS } from '#shared/days';
import { startWorld, type World } from '#testing/core';
import { startDevice } from '#testing/device';
import { sampleFile } from '#testing/fixtures/sample-files';
import { signIn } from '#testing/sign-in';
import { Mac } from '#testing/simulation/mac';
import { Random } from '#testing/simulation/random';

const HISTORIES = Number(process.env.N ?? 1);
/**
 * The seed of the first history. Each further one adds 1, so `FIRST=810 N=1` plays the eighth
 * history of a default start again by itself.
 */
const FIRST = Number(process.env.FIRST ?? 803);
const INVOICES = 4;
const STEPS = 45;
const FOLD_MS = 5 * SECOND_MS;
const PEOPLE = { A: 'operator', B: 'manager', C: 'owner' } as const;

/**
 * `sha` is the hash of the whole file, by which a paper is found again in the refs that a Mac
 * holds.
 */
interface Paper {
  path: string;
  sha: string;
}

/** A document as a Mac holds it, with all papers that it stands for. */
interface Held {
  id: number;
  /** That of the row itself. */
  paper: string;
  /**
   * The row's own ref and those of its aliases, without repeats and in sorted order, so that Macs
   * which folded in a different order give the same text.
   */
  papers: string;
  vendor: string;
  number: string;
  day: string;
  total: number;
  vat: number | null;
  buyer: string | null;
  links: string;
}

/** What somebody typed, and what they saw there before. */
interface Typed {
  by: Mac;
  field: string;
  value: unknown;
  over: unknown;
}

/**
 * Ids differ from Mac to Mac, so the order is by papers. Only active links count, and `links` is
 * null where there are none.
 */
const HELD = `
  SELECT id, qzid AS paper, vendor_name AS vendor, invoice_number AS number, issue_date AS day, total, vat_amount AS vat, buyer_vat_id AS buyer,
    (SELECT group_concat(DISTINCT ref ORDER BY ref) FROM (
      SELECT qzid AS ref UNION SELECT ref FROM document_aliases WHERE invoice_id = document.id AND ref GLOB 'qz:doc:*'
    )) AS papers,
    (SELECT group_concat(transfer_id, ' ' ORDER BY transfer_id) FROM document_links
      WHERE invoice_id = document.id AND status = 'active') AS links
  FROM parsed_invoices AS document ORDER BY papers`;

/** One invoice, of which three papers lie about. The first shows only half of it, and no buyer. */
class Invoice {
  readonly name: string;
  readonly typed: Typed[] = [];
  /** Whoever has a document read again gives up what was typed of it. */
  readonly givenUp = new Set<unknown>();
  /** Who deletes a document does so on their own Mac, which holds less from then on. */
  readonly deletedBy = new Set<Mac>();
  /**
   * What happened so far, which is printed only if the invoice ends with a problem.
   */
  readonly story: string[] = [];
  readonly #papers: Paper[] = [];

  constructor(name: string) {
    this.name = name;
  }

  async print(): Promise<void> {
    for (const index of range(3)) {
      const buyer = index === 0 ? null : undefined;
      const path = await sampleFile({ number: this.name, total: 1000, buyer }, `${this.name}.pdf`);
      // The added line changes the bytes and hence the hash, so the scans are separate files of
      // one invoice. The hash must be taken after it.
      appendFileSync(path, `\n%scan ${index}`);
      this.#papers.push({ path, sha: sha256Hex(readFileSync(path)) });
    }
  }

  paper(random: Random): Paper {
    return random.of(this.#papers);
  }

  /** Its papers in a document, by their places. */
  papersIn(ids: string): string {
    // If the ids hold the hashes of the first and third papers this gives `0+2`, and an empty text
    // if they hold none.
    return this.#papers.flatMap(({ sha }, index) => (ids.includes(sha) ? [index] : [])).join('+');
  }

  heldBy(mac: Mac): Held[] {
    // Documents are recognised by their papers and not by number, since a person may type another
    // number. This also leaves out the desk papers and other invoices.
    return mac.rows<Held>(HELD).filter((held) => this.papersIn(held.papers) !== '');
  }

  shownBy(mac: Mac): string {
    // The first column is the paper of the row itself, so the Macs must agree on which copy is
    // kept too. `#differences` looks for typed values between two bars, so each field that can be
    // typed must stay between the first and last columns.
    const documents = this.heldBy(mac).map((held) =>
      [
        this.papersIn(held.paper),
        held.vendor,
        held.number,
        held.day,
        held.total,
        held.vat,
        held.buyer,
        held.links,
      ].join(' | '),
    );
    return documents.sort().join('\n    ');
  }
}

/**
 * One seeded run over a few invoices. `play` must come first, because it prints the papers. After
 * it `problems` brings the Macs to rest and compares them, and it can be asked again after
 * `separate`.
 */
class History {
  readonly #world: World;
  readonly #macs: Mac[];
  readonly #random: Random;
  readonly #offline = new Set<Mac>();
  readonly #invoices: Invoice[];

  constructor(world: World, macs: Mac[], random: Random, seed: number) {
    this.#world = world;
    this.#random = random;
    this.#macs = macs;
    // The seed is part of the number, because histories follow each other on the same Macs and
    // their invoices must not be taken for one another.
    this.#invoices = range(INVOICES).map((index) => new Invoice(`H-${seed}-${index}`));
  }

  async play(): Promise<void> {
    for (const invoice of this.#invoices) await invoice.print();
    for (const step of range(STEPS)) {
      const mac = this.#random.of(this.#macs);
      // About one step in six befalls a whole Mac and goes into the story of every invoice. The
      // others concern a single invoice.
      if (this.#random.oneIn(6)) {
        const happened = await this.#turn(mac);
        for (const { story } of this.#invoices) story.push(`${step} ${mac.name}: ${happened}`);
      } else {
        const invoice = this.#random.of(this.#invoices);
        const happened = await this.#handle(mac, invoice, step);
        if (happened) invoice.story.push(`${step} ${mac.name}: ${happened}`);
      }
    }
  }

  /** What befalls a whole Mac. */
  async #turn(mac: Mac): Promise<string> {
    const does = this.#random.weighted([
      ['syncs', 6],
      ['folds', 2],
      ['connects', 2],
      ['restarts', 1],
    ]);
    if (does === 'syncs') await this.#world.clock.run(mac.bridge.syncLogNow(mac.mcId));
    if (does === 'folds') await this.#fold([mac]);
    if (does === 'restarts') {
      await mac.kill();
      await mac.wake();
    }
    if (does !== 'connects') return does;
    // `delete` answers whether the Mac was in the set, so this one call both asks for its state
    // and clears it.
    const isOffline = this.#offline.delete(mac);
    if (!isOffline) this.#offline.add(mac);
    await mac.device.setConnection(isOffline ? 'online' : 'offline');
    return isOffline ? 'goes online' : 'goes offline';
  }

  /** What a person does with one of the invoice's documents. Null when there is nothing at hand. */
  async #handle(mac: Mac, invoice: Invoice, step: number): Promise<string | null> {
    const random = this.#random;
    const { bridge, mcId } = mac;
    const { clock } = this.#world;
    const held = invoice.heldBy(mac);
    // With nothing held, a scan is the only thing to do. Otherwise one in four steps scans a
    // paper, which may be one that the Mac has already.
    if (held.length === 0 || random.oneIn(4)) {
      const { path, sha } = invoice.paper(random);
      const isRead = await clock.run(bridge.invoiceParse(mcId, path)).then(Boolean, () => false);
      return `scans ${invoice.papersIn(sha)}${isRead ? '' : ', which cannot be read'}`;
    }
    const document = random.of(held);
    // Taken before the action, after which the document may stand for other papers or be gone.
    const about = invoice.papersIn(document.papers);
    const does = random.weighted([
      ['type', 3],
      ['read', 2],
      ['link', 4],
      ['unlink', 3],
      ['separate', 2],
      ['delete', 1],
    ]);
    if (does === 'type') return `types of ${about}: ${await this.#type(mac, invoice, document, step)}`;
    if (does === 'read') {
      // Any shown value may have been typed, so all are given up, and before the reading, whether
      // or not it succeeds.
      for (const shown of Object.values(document)) invoice.givenUp.add(shown);
      const { ok } = await clock.run(bridge.aiForce({ task: 'read.doc', invoiceId: document.id }));
      return `has ${about} read again${ok ? '' : ', which fails'}`;
    }
    if (does === 'link') {
      // With just three transfers for an invoice, links of different papers and Macs often meet on
      // the same one, which a fold then has to join.
      const transferId = `${invoice.name}-t${random.below(3)}`;
      await bridge.docLinksCreate(document.id, transferId);
      return `links ${about} to ${transferId}`;
    }
    if (does === 'unlink') {
      const [link] = mac.rows<{ id: number; transferId: string }>(
        `SELECT id, transfer_id AS transferId FROM document_links WHERE invoice_id = ${document.id} ORDER BY transfer_id`,
      );
      if (!link) return null;
      await bridge.docLinksRemove(link.id);
      return `takes ${about} off ${link.transferId}`;
    }
    if (does === 'delete') {
      // Halves the weight of 1 in 15, so that few histories lose an invoice early.
      if (random.oneIn(2)) return null;
      // From here on `#differences` leaves this Mac out for the invoice, and looks for none of its
      // typed values.
      invoice.deletedBy.add(mac);
      await bridge.invoiceDelete(document.id);
      return `deletes ${about}`;
    }
    const [paper] = await bridge.invoiceFolded(document.id);
    if (!paper) return null;
    await clock.run(bridge.invoiceSeparate(document.id, paper.foldId));
    return `separates ${about}`;
  }

  async #type(mac: Mac, { name, typed }: Invoice, { id }: Held, step: number): Promise<string> {
    const shown = await mac.bridge.invoiceGet(id);
    if (!shown) throw new Error('The document is gone.');
    const { vendor, invoiceNumber, issueDate, total, currency, vatAmount } = shown;
    const facts = {
      vendor: vendor.name ?? '',
      issueDate: issueDate ?? '',
      total: total ?? 0,
      currency: currency ?? '',
    };
    const opened = { ...facts, invoiceNumber, vatAmount };
    // The step makes each value unique within its invoice, so that one found later can come from
    // one typing only. In step 7 they are 17, `Vendor 7`, 2007, a number ending in `-7`, and
    // 2026-03-08.
    const values = {
      vatAmount: 10 + step,
      vendor: `Vendor ${step}`,
      total: 2000 + step,
      invoiceNumber: `${name}-${step}`,
      issueDate: addDays('2026-03-01', step),
    };
    const field = this.#random.of(['vatAmount', 'vendor', 'total', 'invoiceNumber', 'issueDate'] as const);
    const value = values[field];
    // What stood there before is kept as `over`. If it was itself typed, `#differences` takes that
    // earlier value as knowingly replaced.
    typed.push({ by: mac, field, value, over: opened[field] });
    await this.#world.clock.run(mac.bridge.invoiceSetFigures(id, { ...opened, [field]: value, opened }));
    return `${field} ${opened[field]} → ${value}`;
  }

  /** A typed figure has a Mac look for copies soon. */
  async #fold(macs: Mac[]): Promise<void> {
    for (const { name, bridge, mcId } of macs) {
      const desk = (await bridge.invoiceList(mcId)).find(({ invoiceNumber }) => invoiceNumber === `DESK-${name}`);
      const figures = { vendor: 'Desk', invoiceNumber: `DESK-${name}`, issueDate: '2026-01-01', currency: 'EUR' };
      // The total rises by 1 each time, from 5 to 6 at first, so the figures do change. The desk
      // paper belongs to no invoice of the history, so this typing disturbs none of them.
      await bridge.invoiceSetFigures(desk?.id ?? 0, { ...figures, total: (desk?.total ?? 0) + 1, vatAmount: null });
    }
    await this.#world.clock.advance(FOLD_MS);
  }

  async #exchange(): Promise<void> {
    // The Macs sync one after another, so the first hears what the last has sent only in the next
    // round. What they send in answer needs further rounds.
    for (const _round of range(4)) {
      for (const { bridge, mcId } of this.#macs) await this.#world.clock.run(bridge.syncLogNow(mcId));
    }
  }

  /** One person takes all papers apart. */
  async separate(): Promise<void> {
    const mac = this.#random.of(this.#macs);
    for (const invoice of this.#invoices) {
      for (const { id, papers } of invoice.heldBy(mac)) {
        for (const { foldId } of await mac.bridge.invoiceFolded(id)) {
          await this.#world.clock.run(mac.bridge.invoiceSeparate(id, foldId));
        }
        invoice.story.push(`at last ${mac.name} takes ${invoice.papersIn(papers)} apart`);
      }
    }
  }

  /** What is wrong once everybody has heard of everything. */
  async problems(): Promise<string[]> {
    // Everybody must be online to hear the rest. The next history also relies on it: it uses the
    // same Macs and begins with an empty `#offline`.
    for (const mac of this.#offline) await mac.device.setConnection('online');
    await this.#exchange();
    // Folds change what there is to tell, hence another exchange after them.
    await this.#fold(this.#macs);
    await this.#exchange();
    if ((await this.#differences()).length === 0) return [];
    // A launch's first fold writes a backup before it, for which the clock does not wait.
    await this.#exchange();
    return this.#differences();
  }

  async #differences(): Promise<string[]> {
    // In the order of `#macs`, by which the entries of whoever typed a value are looked up below.
    const told = await Promise.all(this.#macs.map(async ({ bridge }) => (await bridge.syncLogStatus()).lostEntries));
    return this.#invoices.flatMap((invoice) => {
      const macs = this.#macs.filter((mac) => !invoice.deletedBy.has(mac));
      const shown = macs.map((mac) => invoice.shownBy(mac));
      // At most one distinct text. This also holds where every Mac has deleted the invoice and
      // none is left to compare.
      const isSame = new Set(shown).size <= 1;
      const differences = isSame ? [] : shown.map((own, index) => `${macs[index]?.name} shows\n    ${own}`);
      const forgotten = invoice.typed.filter(({ by, field, value }) => {
        if (invoice.deletedBy.size > 0) return false;
        // A third Mac may have joined what two people typed of one field on two papers, and told neither.
        const isContested = invoice.typed.some((other) => other.field === field && other.by !== by);
        if (isContested && this.#macs.length > 2) return false;
        // A typed value may be gone for a reason: the document was read again, or somebody saw the
        // value and typed over it.
        const isReplaced = invoice.givenUp.has(value) || invoice.typed.some(({ over }) => over === value);
        const isTold = JSON.stringify(told[this.#macs.indexOf(by)]).includes(JSON.stringify(value));
        // It is enough that one Mac shows the value, since a disagreement between them is reported
        // by itself.
        return !isReplaced && !isTold && !shown.join('\n').includes(`| ${value} |`);
      });
      const losses = forgotten.map(({ by, value, over }) => `${by.name} typed ${value} over ${over}, which is gone`);
      // Only the first paper names no buyer. So a document of `0` alone may lack one, but `0+2`
      // must have taken it from the other paper.
      const lost = macs.flatMap((mac) =>
        invoice
          .heldBy(mac)
          .filter(({ papers, buyer }) => buyer === null && /[12]/.test(invoice.papersIn(papers)))
          .map(({ papers }) => `${mac.name} names no buyer, whom ${invoice.papersIn(papers)} name`),
      );
      const found = [...differences, ...losses, ...lost];
      return found.length > 0 ? [[invoice.name, ...invoice.story, ...found].join('\n  ')] : [];
    });
  }
}

async function startMac(world: World, name: keyof typeof PEOPLE): Promise<Mac> {
  const device = await startDevice(world);
  const { mcId } = await world.clock.run(signIn(device, world.sandbox, PEOPLE[name]));
  // `#fold` later finds this paper by its number and types a new total for it.
  const desk = await sampleFile({ number: `DESK-${name}`, total: 5 });
  await world.clock.run(device.bridge.invoiceParse(mcId, desk));
  return new Mac(name, device, mcId);
}

test('whatever people do with an invoice’s papers, all Macs end with the same', {
  timeout: 60 * MINUTE_MS,
}, async () => {
  const world = await startWorld();
  seedPeople(world.sandbox, ['aurelia']);
  // Counts over all histories. The due date moves by a day with each reading, and starts again
  // after 300.
  let readings = 0;
  // No two readings of one file are quite the same.
  world.sandbox.model.script('reader', ({ files }) => ({
    ...files[0]?.reading,
    dueDate: addDays('2026-07-01', readings++ % 300),
  }));
  const macs: Mac[] = [];
  const wrong: string[] = [];
  for (const index of range(HISTORIES)) {
    const random = new Random(FIRST + index);
    const names = (['A', 'B', 'C'] as const).slice(0, 2 + random.below(2));
    // Macs stay on between histories, so only those still lacking are started. When two follow
    // three, the third stays out of the history.
    for (const name of names.slice(macs.length)) macs.push(await startMac(world, name));
    const history = new History(world, macs.slice(0, names.length), random, FIRST + index);
    await history.play();
    wrong.push(...(await history.problems()));
    // Taking the papers apart must also leave all Macs alike, so the same checks run a second
    // time.
    await history.separate();
    wrong.push(...(await history.problems()));
  }
  expect(wrong.length, wrong.join('\n\n')).toBe(0);
});
