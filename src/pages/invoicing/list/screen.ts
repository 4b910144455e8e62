/** The list of a company's sales invoices. */
import { btn, type Screen } from '#pages/kit/screens/nodes';
import { SERVICE_NAME } from '#shared/addresses';
import type { InvoiceList } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import {
  asOf,
  canIssue,
  crumbsOf,
  footWords,
  type InvoiceContext,
  type InvoiceNode,
  type InvoicesAct,
  statusWords,
} from '../context';
import { effective, prefixOf } from '../derived-facts';
import { withServerActs } from '../journal';
import type { ListData } from './filter';
import { supplierList } from './supplier';
import { yachtList } from './yacht';

/**
 * Draws the whole invoice list screen around a body that depends on the company's kind. The acts
 * from the details are laid into the context first, because effective then works from that
 * context, and the list rows are filled in from the resulting details. supplierList or yachtList
 * receives the same context, details and rows. Without a list, a warning banner opens the body,
 * above whatever that builder can still draw.
 */
export function listScreen(context: InvoiceContext, data: ListData): Screen<InvoicesAct> {
  const ctx = withServerActs(context, Object.values(data.details));
  const details = Object.fromEntries(Object.entries(data.details).map(([id, detail]) => [id, effective(ctx, detail)]));
  // For the source the row wins and the detail fills a gap; for the request it is the other way
  // round. A row with no detail passes unchanged.
  const items = (data.list?.items ?? []).map((row) => {
    const detail = details[row.id];
    return detail ? { ...row, source: row.source ?? detail.source, request: detail.request ?? row.request } : row;
  });
  const shown = { ...data, details };
  const isSupplier = ctx.kind === 'supplier';
  const failure: InvoiceNode | false = !data.list && {
    k: 'banner',
    tone: 'warn',
    c: [data.error ?? statusWords(ctx)],
  };
  // The failure then stands for both, which would go on saying that the list is being read.
  const isRefused = data.error !== null && ctx.readAt === null && !ctx.offline;
  return {
    crumbs: crumbsOf(ctx),
    title: 'Invoices',
    chips: isSupplier ? [`${ctx.company} · supplier on Tolvik`, asOf(ctx)] : [numberedWords(ctx, data.list)],
    actions: [canIssue(ctx) && btn('New invoice', { a: 'new' }, { primary: true })],
    status: isRefused ? '' : statusWords(ctx),
    body: [failure, ...(isSupplier ? supplierList : yachtList)(ctx, shown, items)],
    foot: isRefused ? '' : footWords(ctx, isSupplier ? undefined : `invoices are kept on ${SERVICE_NAME}`),
  };
}

function numberedWords({ role }: InvoiceContext, list: InvoiceList | null): string {
  const whose = role === 'captain' ? 'Your yacht’s invoices' : 'Your own invoices';
  // Before a next number is known, the first invoice in the list supplies the prefix.
  const prefix = prefixOf(list?.next_number ?? list?.items[0]?.number);
  return joinPresent([whose, prefix && `numbered ${prefix}`]);
}
