/** Every document of a company, with what each still needs. */

import { Files, Plus } from 'lucide';
import type { ListedBrief } from '#core/documents/lists';
import { can } from '#pages/companies/access';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { spacer, stack, toolbar } from '#pages/kit/layout';
import { coalesced, debounced, until } from '#pages/kit/lifetime';
import { type MenuEntry, moreButton } from '#pages/kit/menu';
import { skeletonRows } from '#pages/kit/progress';
import { isModalOpen } from '#pages/kit/sheets';
import { afterSheets } from '#pages/kit/sheets/after';
import { emptyState, loadInto } from '#pages/kit/states';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { segmented, tabs } from '#pages/kit/tabs';
import { muted } from '#pages/kit/text';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import { SERVICE_NAME } from '#shared/addresses';
import type { StoredTransaction } from '#shared/bank-records';
import type { RecordKind } from '#shared/document-kinds';
import { plural } from '#shared/text';
import { formatCount } from '#shared/written-money';
import { awaitsDoubleCheck, docCounts, docNeed, groupRecords, type NeedRule, recordNeed } from '../needs';
import { openInvoiceParseFlow } from '../parse-and-link';
import { openCandidatesPicker } from '../review/picker';
import { importButton } from './import-button';
import {
  dextImportWords,
  emptyWords,
  filtered,
  handedIn,
  KIND_LABELS,
  KINDS,
  kindToShow,
  type LibraryFilter,
  plainRowWords,
  recordRowWords,
} from './model';
import { openInboxLeft } from './outcomes';
import { growingList, invoiceRow, placeIn } from './rows';
import { matchToPayments, runAiCheck, wireDocumentDrop } from './runs';
import './library.css';

interface LibraryOptions {
  /** The payments that a document may belong to. Asked for only when one is opened, since a ledger can be long. */
  transactions: () => Promise<StoredTransaction[]>;
  onOpenReconcile?: () => unknown;
  /** Leaves out the bills to pay, and shows one kind of document at a time. */
  records?: boolean;
  /** The ids of the only documents to list. */
  only?: readonly number[];
}

interface Library extends LibraryOptions {
  surface: Surface;
  mcId: number;
  /** False for crew who only send receipts. They are called to nothing, and see the few papers that they sent. */
  keepsBooks: boolean;
  need: NeedRule;
  documents: ListedBrief[];
  /** How far the files of a Dext export have come. */
  importLine: HTMLElement;
  /** False while `documents` are only the newest of a long list, from which nothing may be counted or concluded. */
  isWhole: boolean;
  reload: () => Promise<void>;
}

const SETTLE_MS = 400;

const PLAIN_NOTE = `Every document is read for you, kept safe on ${SERVICE_NAME}, and matched to its payment when the amounts and names agree.`;
const RECORDS_NOTE = `The company’s documents that are not bills to pay — bills live in To Pay. Each is read for you, kept safe on ${SERVICE_NAME}, and matched to its payment (money out, or in for a sales invoice) when the amounts and names agree.`;

/** What the person chose last. It holds for every library of this window, whichever the company. */
const chosen: { filter?: LibraryFilter; kind?: RecordKind } = {};

export function openInvoiceLibrary(mcId: number, transactions: StoredTransaction[]): void {
  const surface = sheetSurface({ title: 'Documents', width: 980, height: 820 });
  surface.onEscape(() => {});
  fill(surface.footer, button('Close', { onClick: surface.close }));
  renderInvoiceLibrary(surface, mcId, { transactions: async () => transactions });
}

export function renderInvoiceLibrary(surface: Surface, mcId: number, options: LibraryOptions): void {
  const { records = false } = options;
  const keepsBooks = can(mcId, 'docs.add');
  const body = el('div', { class: 'dl' });
  const countLine = muted();
  const inboxNote = el('div', { class: 'dl-inbox' });
  let headShown: Promise<void> | undefined;
  async function showHead(): Promise<void> {
    const newest = await bridge.invoiceNewestBriefs(mcId, { records }).catch(() => null);
    if (newest && !surface.signal.aborted)
      fill(body, libraryPage({ ...library, documents: listedOf(newest, options) }, 0));
  }
  const reload = loadInto(body, {
    signal: surface.signal,
    async read() {
      headShown ??= showHead();
      await headShown;
      void showInboxLeft(library, inboxNote);
      return listedOf(await bridge.invoiceBriefs(mcId, { records }), options);
    },
    draw(documents) {
      Object.assign(library, { documents, isWhole: true });
      fill(countLine, docCounts(documents, library.need).line);
      // Once it is drawn.
      queueMicrotask(placeIn(body));
      return libraryPage(library, body.querySelectorAll('.k-list-row').length);
    },
  });
  const library: Library = {
    ...options,
    surface,
    mcId,
    keepsBooks,
    need: keepsBooks ? (records ? recordNeed : docNeed) : () => null,
    documents: [],
    importLine: muted(),
    isWhole: false,
    reload,
  };

  fill(surface.root, inboxNote, body);
  fill(surface.actions, surface.kind === 'sheet' && countLine, headActions(library));
  surface.setHeader?.({ chips: [countLine] });
  until(surface.signal, bridge.onImportDone(reload));
  followChanges(library, inboxNote);
  followDextImport(library);
  if (takesDrops(mcId)) wireDocumentDrop(body, mcId, reload);
}

function listedOf(documents: ListedBrief[], { only }: Pick<LibraryOptions, 'only'>): ListedBrief[] {
  return only ? documents.filter(({ id }) => only.includes(id)) : documents;
}

/** What colleagues add comes by itself, and copies go when they are folded. A list that stays the same is not drawn again. */
function followChanges(library: Library, inboxNote: HTMLElement): void {
  const { surface, mcId, records = false, reload } = library;
  const renew = coalesced(async () => {
    await showInboxLeft(library, inboxNote);
    const all = await bridge.invoiceBriefs(mcId, { records }).catch(() => library.documents);
    const documents = listedOf(all, library);
    if (library.isWhole && JSON.stringify(documents) !== JSON.stringify(library.documents)) await reload();
  });
  const soon = debounced(surface.signal, SETTLE_MS, () => void renew());
  const stops = [bridge.onReconcileChanged(() => soon()), bridge.onVatUpdated(() => soon())];
  until(surface.signal, ...stops);
}

function takesDrops(mcId: number): boolean {
  return !isViewOnlyEdition() && (can(mcId, 'docs.add') || can(mcId, 'receipts.add'));
}

/** Files of the inbox folder that could not be read are named here, since nobody looks into that folder. */
async function showInboxLeft(library: Library, note: HTMLElement): Promise<void> {
  const { mcId, surface, reload } = library;
  const mayAdd = !isViewOnlyEdition() && can(mcId, 'docs.add');
  const files = mayAdd ? await bridge.inboxFolderLeft(mcId).catch(() => []) : [];
  if (surface.signal.aborted) return;
  const again = () => showInboxLeft(library, note);
  const title = `${plural(files.length, 'file')} in the inbox folder ${files.length === 1 ? 'is' : 'are'} not among the documents`;
  // A button that is about to be pressed stays.
  if (files.length > 0 && note.textContent?.includes(title)) return;
  const actions = button('Look at them…', { onClick: () => openInboxLeft(mcId, reload, again) });
  fill(note, files.length > 0 && banner({ tone: 'warn', title, actions }));
}

function followDextImport({ surface, mcId, importLine }: Library): void {
  async function paint(): Promise<void> {
    const status = await bridge.dextImportStatus(mcId).catch(() => null);
    fill(importLine, status && dextImportWords(status));
  }
  void paint();
  until(surface.signal, bridge.onDextImportProgress(paint));
}

/** A library in a sheet gives way to the sheets that follow; one in the window is read again when they have closed. */
async function openOver(library: Library, open: (transactions: StoredTransaction[]) => Promise<void>): Promise<void> {
  const { surface, reload } = library;
  if (surface.kind === 'sheet') surface.close();
  await open(await library.transactions());
  if (isModalOpen()) afterSheets(surface.signal, reload);
  else await reload();
}

/** A library in a sheet closes for the one that follows, and is opened anew after it. */
function makeWay({ surface, mcId, transactions, reload }: Library): () => unknown {
  if (surface.kind === 'window') return reload;
  surface.close();
  return async () => openInvoiceLibrary(mcId, await transactions());
}

/** One that was deleted meanwhile opens nothing, and leaves the list when that is read again. */
async function openDocument(id: number, transactions: StoredTransaction[]): Promise<void> {
  const doc = await bridge.invoiceGet(id);
  if (doc) await openCandidatesPicker(doc, transactions);
}

function headActions(library: Library): Content {
  const { mcId, reload, onOpenReconcile } = library;
  const toReconcile = onOpenReconcile && { label: 'What still needs a document…', onSelect: onOpenReconcile };
  if (isViewOnlyEdition()) return toReconcile && moreButton('More', () => [toReconcile]);
  // Whoever reads no payments has none to match, and would be told that every one has its document.
  const mayMatch = can(mcId, 'txn.read');
  return [
    mayMatch &&
      button('Match to payments', {
        title:
          'Match each document to its payment: the exact amount, and the name read from the document. Only sure matches are made.',
        attributes: { id: 'inv-reconcile' },
        onClick: () => matchToPayments(mcId, reload),
      }),
    can(mcId, 'docs.add') &&
      importButton({ mcId, records: library.records === true, reload, makeWay: () => makeWay(library) }),
    button('Add documents', {
      kind: 'primary',
      icon: Plus,
      attributes: { id: 'inv-parse-new' },
      onClick: () => openOver(library, (transactions) => openInvoiceParseFlow(mcId, transactions)),
    }),
    mayMatch && moreButton('More', () => [doubleCheckEntry(library), toReconcile]),
  ];
}

function doubleCheckEntry({ mcId, documents, reload }: Library): MenuEntry {
  const waiting = documents.filter(awaitsDoubleCheck).length;
  return {
    label: waiting > 0 ? `Double-check ${waiting} with AI…` : 'Double-check with AI…',
    onSelect: () => runAiCheck(mcId, waiting, reload),
  };
}

function countOf({ isWhole }: Library, count: number): string | undefined {
  return isWhole ? formatCount(count) : undefined;
}

function libraryPage(library: Library, rowsBefore: number): HTMLElement {
  const { documents, records } = library;
  const groups = records ? groupRecords(documents) : null;
  const shelf = stack({});
  function show(kind: RecordKind, rows = 0): void {
    fill(shelf, poolView(library, groups?.[kind] ?? [], kind, rows));
  }
  function choose(kind: RecordKind): void {
    chosen.kind = kind;
    show(kind);
  }
  if (!groups) return stack({}, poolView(library, documents, null, rowsBefore), muted(PLAIN_NOTE));

  const first = library.isWhole ? kindToShow(groups, chosen.kind) : (chosen.kind ?? kindToShow(groups));
  if (library.isWhole) chosen.kind = first;
  const kinds = KINDS.filter((kind) => kind === 'purchase' || kind === first || groups[kind].length > 0).map(
    (kind) => ({
      value: kind,
      label: KIND_LABELS[kind],
      count: countOf(library, groups[kind].length),
    }),
  );
  show(first, rowsBefore);
  const kindTabs = tabs(kinds, { label: 'Kind of document', value: first, onChange: choose });
  return stack({ class: 'k-view' }, kindTabs, shelf, muted(RECORDS_NOTE));
}

/** The filter and the list under it, for all documents or for one kind. */
function poolView(library: Library, pool: ListedBrief[], kind: RecordKind | null, rowsBefore: number): Content {
  const { mcId, need, documents, importLine, records, isWhole, keepsBooks, only } = library;
  const viewOnly = isViewOnlyEdition();
  const counts = docCounts(pool, need);
  const listHost = el('div');
  function rowOf(doc: ListedBrief): HTMLElement {
    const words = records ? recordRowWords(doc) : plainRowWords(doc);
    return invoiceRow(doc, keepsBooks ? words : handedIn(words), () =>
      openOver(library, (transactions) => openDocument(doc.id, transactions)),
    );
  }

  function show(filter: LibraryFilter, rows = 0): void {
    const shown = filtered(pool, filter, need);
    const emptyKind = pool.length === 0 ? kind : null;
    const text = emptyWords({ hasDocuments: documents.length > 0, viewOnly, emptyKind, filter });
    if (shown.length > 0) fill(listHost, growingList(shown, rowOf, rows));
    else fill(listHost, isWhole ? emptyState({ icon: Files, text }) : skeletonRows());
  }
  function choose(filter: LibraryFilter): void {
    chosen.filter = filter;
    show(filter);
  }

  const isChosen = keepsBooks && !only;
  const first = isChosen ? (chosen.filter ?? (counts.needYou > 0 ? 'needs' : 'all')) : 'all';
  if (isWhole && isChosen) chosen.filter = first;
  const filters = segmented<LibraryFilter>(
    [
      { value: 'all', label: 'All', count: countOf(library, counts.all) },
      { value: 'needs', label: 'Needs you', count: countOf(library, counts.needYou) },
      { value: 'matched', label: 'Matched', count: countOf(library, counts.matched) },
    ],
    { label: 'Show', value: first, onChange: choose },
  );
  show(first, rowsBefore);
  return [
    toolbar(
      keepsBooks && filters,
      importLine,
      spacer(),
      takesDrops(mcId) && muted('Drop files anywhere on this page to add them.'),
    ),
    card({ flush: true }, listHost),
  ];
}
