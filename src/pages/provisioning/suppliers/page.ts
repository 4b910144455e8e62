/** The yacht's suppliers by port and by kind, with one of them opened beside the list. */
import './suppliers.css';
import { bridge } from '#pages/kit/bridge';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { keepNumber } from '#pages/kit/format';
import { row, withAside } from '#pages/kit/layout';
import { emptyState } from '#pages/kit/states';
import { type Column, table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import { unique } from '#shared/collections';
import { capitalize, compareText, joinPresent, plural } from '#shared/text';
import { oneOf } from '#shared/values';
import { pills, viewBar } from '../frame/bar';
import type { ProvContext } from '../frame/context';
import { twoLines } from '../kit/marks';
import { supplierPanel } from './panel';
import { KINDS, lastOrderWords, type SupplierRow, shareWords, supplierSub, typeWord } from './words';

const NONE_YET =
  'Add the first — suppliers need no account; an order is sent to them in their own language (French, Italian, Spanish or English) as a WhatsApp text, a PDF or an e-mail.';

/**
 * In `port` and `kind`, null means no filter.
 */
interface Chosen {
  port: string | null;
  kind: string | null;
  /** The supplier whose panel is open. */
  open: string | null;
}

/** It is kept until the page is loaded anew. */
const chosen: Chosen = { port: null, kind: null, open: null };

/**
 * Only the keys that are given change, so picking a port leaves the kind and the open panel as
 * they are.
 */
function choose(ctx: ProvContext, choice: Partial<Chosen>): void {
  Object.assign(chosen, choice);
  ctx.paint();
}

/** What there is to filter by. A choice made for another yacht counts only where it is offered. */
function offered(suppliers: readonly SupplierRow[]) {
  const ports = unique(suppliers.flatMap((supplier) => supplier.ports)).sort(compareText);
  // Kinds keep the order of `KINDS`, and those that no supplier has are left out.
  const kinds = KINDS.filter((kind) => suppliers.some(({ types }) => types.includes(kind)));
  // `chosen` itself is not corrected here, so a port that this yacht lacks is passed over now and
  // counts again where it is offered.
  return { ports, kinds, port: oneOf(chosen.port, ports), kind: oneOf<string>(chosen.kind, kinds) };
}

function filters(
  ctx: ProvContext,
  { ports, kinds, port: ofPort, kind: ofKind }: ReturnType<typeof offered>,
): HTMLElement {
  // The first choice carries null, which is stored as it is and lifts the filter.
  const portChoices = [{ value: null, label: 'All ports' }, ...ports.map((port) => ({ value: port, label: port }))];
  const kindChoices = [
    { value: null, label: 'All types' },
    ...kinds.map((kind) => ({ value: kind, label: capitalize(typeWord(kind)) })),
  ];
  return viewBar(
    pills<string | null>('Port', portChoices, ofPort, (port) => choose(ctx, { port })),
    pills<string | null>('Type', kindChoices, ofKind, (kind) => choose(ctx, { kind })),
  );
}

function lastOrderCell(supplier: SupplierRow): Content {
  const words = lastOrderWords(supplier);
  return words ? twoLines(keepNumber(words[0]), muted(words[1])) : muted('No orders yet');
}

/**
 * A missing share is not shown as zero: the words or the dash say that there is nothing to reckon
 * from yet.
 */
const COLUMNS: Column<SupplierRow>[] = [
  {
    title: 'Supplier',
    cell: (supplier) =>
      twoLines(
        row({}, strong(supplier.name), supplier.on_tolvik && chip('On Tolvik', 'ok')),
        muted(supplierSub(supplier)),
      ),
    wrap: true,
  },
  { title: 'Ports', cell: ({ ports }) => joinPresent(ports) || '—', wrap: true },
  { title: 'Last order', cell: lastOrderCell, wrap: true },
  { title: 'On time', cell: ({ on_time_bp }) => shareWords(on_time_bp) ?? muted('No deliveries yet'), numeric: true },
  { title: 'Short', cell: ({ short_bp }) => shareWords(short_bp) ?? '—', numeric: true },
];

function suppliersCard(ctx: ProvContext, shown: readonly SupplierRow[]): HTMLElement {
  return card(
    { title: `Suppliers · ${shown.length}`, flush: true, class: 'p6-suppliers' },
    table<SupplierRow>({
      label: 'Suppliers',
      rows: shown,
      columns: COLUMNS,
      empty: 'No supplier of this kind in this port.',
      isSelected: ({ supplier }) => supplier === chosen.open,
      // Opening the row that is already open closes its panel.
      onOpen: ({ supplier }) => choose(ctx, { open: supplier === chosen.open ? null : supplier }),
    }),
  );
}

export async function suppliersView(ctx: ProvContext): Promise<Content> {
  const { suppliers } = await bridge.provSuppliers(ctx.mcId);
  // The choices come from all the suppliers, not from the filtered ones, so picking a port does
  // not take kinds away from the other row of pills.
  const choices = offered(suppliers);
  const bar = filters(ctx, choices);
  // With no suppliers at all the filters offer just their `All` choices. A filter that matches
  // none is another case, told by the table's own `empty` text.
  if (suppliers.length === 0) return [bar, card({}, emptyState({ title: 'No suppliers yet', text: NONE_YET }))];

  const { port, kind } = choices;
  // Both filters must hold: a supplier passes if the chosen port is among its ports and the chosen
  // kind among its types.
  const shown = suppliers.filter(
    ({ ports, types }) => (port === null || ports.includes(port)) && (kind === null || types.includes(kind)),
  );
  // Looked up among all the suppliers, so the panel stays open even when a filter hides its row.
  // An id kept from another yacht that is not found here opens nothing.
  const open = suppliers.find(({ supplier }) => supplier === chosen.open);
  const list = suppliersCard(ctx, shown);
  const note = joinPresent([plural(shown.length, 'supplier'), port ?? 'all ports', 'none need an account']);
  // The panel is awaited before anything is returned, so the list and the panel appear together.
  // Closing it clears `open` and paints the view again.
  const panel = open && (await supplierPanel(ctx, open, () => choose(ctx, { open: null })));
  return [bar, muted(note), panel ? withAside(list, panel, { width: 380 }) : list];
}
