/** The quotes that came for an order, and the sheets in which they are asked for and chosen. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { amountText } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { checkbox } from '#pages/kit/choice';
import type { Child } from '#pages/kit/el';
import { field, textArea, textInput } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { Tone } from '#pages/kit/tone';
import { joinPresent, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import type { ProvContext } from '../frame/context';
import { done } from '../kit/answers';
import { p6Sheet } from '../kit/form-sheet';
import { submitOrder } from '../order/submitting';
import { chooseDoor } from '../words/order';
import { ENOUGH_QUOTES, isIn, MOST_PORTS, type QuoteRow, quotesWords, type Supplier } from './words';

const MOST_ASKED = 5;

/** Without the suppliers the quotes are shown all the same. */
async function readSuppliers({ mcId }: ProvContext): Promise<Supplier[]> {
  // A failed read gives an empty list. The quotes then keep their amounts and states and lose only
  // what is known about the supplier.
  return (await bridge.provSuppliers(mcId).catch(() => null))?.suppliers ?? [];
}

/**
 * Quotes that are in, or that were passed over, stay neutral. Any other tag takes the warning
 * tone, which is how a request still without an answer stands out.
 */
function markTone(tag: string): Tone {
  if (tag === 'chosen') return 'ok';
  return isOneOf(tag, ['received', 'not_chosen']) ? 'neutral' : 'warn';
}

function verdict(ctx: ProvContext, page: OrderDetail, row: QuoteRow, mayChoose: boolean): Child {
  // Two tests have to agree: `choosable` is about this quote, `mayChoose` about the order and the
  // person looking. When either fails, the end of the row only tells the outcome, if there is one.
  if (row.choosable && mayChoose) return button('Choose this quote', { onClick: () => choose(ctx, page, row) });
  if (row.tag === 'chosen') return chip('Chosen', 'ok');
  return row.tag === 'not_chosen' ? chip('Not chosen') : null;
}

/** Null for an order that no quote was asked for. */
export async function quotesCard(ctx: ProvContext, page: OrderDetail): Promise<HTMLElement | null> {
  const { order, quotes } = page.answer;
  // Leaves before the suppliers are read, so an order without quotes costs no call.
  if (quotes.length === 0) return null;
  const { head, rows, note } = quotesWords(page, await readSuppliers(ctx), ctx.tz());
  // Worked out once for all rows. The order must still be gathering quotes, the page must be open
  // to changes, and chooseDoor must let this person choose.
  const mayChoose =
    !ctx.readOnly && !ctx.st.godmode && order.state === 'quoting' && chooseDoor(order, ctx.st.me, ctx.st.can).may;
  const lines = rows.map((row) => {
    // After a choice the start of the row says that the quote was received, since its end already
    // says whether it was chosen. The other rows show their own state.
    const hasAnswered = isOneOf(row.tag, ['chosen', 'not_chosen']);
    return listRow({
      start: chip(hasAnswered ? 'Received' : row.state, markTone(row.tag)),
      title: row.name,
      subtitle: row.sub,
      wrap: true,
      end: [row.amount ? amountText(row.amount) : '—', verdict(ctx, page, row, mayChoose)],
    });
  });
  // Falls back from what the order is for to its number. If both are missing, the title is just
  // "Quotes".
  const about = order.for?.label?.toLowerCase() || order.number;
  return card({ title: joinPresent(['Quotes', about]), subtitle: head, class: 'p6-quotes' }, list(lines), muted(note));
}

/** The author's choice goes straight on to the approval. */
async function submitChosen(ctx: ProvContext, { answer }: OrderDetail, chosen: string): Promise<void> {
  const { order, send_on_approve, taken_over } = answer;
  // Only the author submits, unless the order was taken over. Anybody else's choice stands, and
  // the message says that the order now waits for its author.
  if (!taken_over && !chooseDoor(order, ctx.st.me, ctx.st.can).author) {
    return done(ctx, `${chosen} · ${order.number || 'the order'} waits for its author to submit it`);
  }
  const sent = await submitOrder(ctx, order.qzid, send_on_approve);
  // Without a result from submitOrder there is no error to quote, so the toast says only that the
  // order was not submitted. Either way the quote stays chosen, as that was saved earlier.
  if (!sent) return toast(`${chosen} · not submitted`);
  await done(ctx, `${chosen} · ${sent.ok ? 'submitted' : `not submitted: ${sent.error}`}`);
}

function choose(ctx: ProvContext, page: OrderDetail, { quote, name }: QuoteRow): void {
  const { order, quotes } = page.answer;
  const received = quotes.filter(isIn).length;
  // The field exists only while too few quotes are in. The check and the call below use `?.` on
  // it, so its absence means that no reason is needed.
  const reason = received < ENOUGH_QUOTES ? textArea() : null;
  const hint = 'Fewer than two quotes are in: say why it goes ahead. The reason is kept on the order.';
  p6Sheet({
    eyebrow: `${order.number || 'Order'} · quotes`,
    title: `Choose ${name}’s quote?`,
    sub: 'Its amount becomes the order’s estimate; the order goes on to its approval.',
    fields: [reason && field('Reason', reason, { hint, wide: true })],
    primary: 'Choose this quote',
    // Without the field the comparison is between undefined and an empty text, which is false, so
    // nothing holds the choice back. With it, spaces alone are not a reason.
    why: () => (reason?.value.trim() === '' ? 'Write the reason first' : null),
    async submit() {
      const answer = await bridge.provQuoteChoose(ctx.mcId, quote, reason?.value.trim() ?? null);
      if (!answer.ok) return answer.error;
      // Not awaited: the choice is saved by now, so the sheet is finished with. How the submission
      // went is told by submitChosen in a message of its own.
      void submitChosen(ctx, page, `${name}’s quote is chosen`);
    },
  });
}

export async function openAskQuotes(ctx: ProvContext, page: OrderDetail): Promise<void> {
  const { order, quotes } = page.answer;
  // Takes in the supplier of every quote on the order, answered or not, so nobody is offered for a
  // second request.
  const asked = new Set(quotes.map(({ supplier }) => supplier));
  const offered = (await readSuppliers(ctx)).filter(({ supplier }) => !asked.has(supplier));
  const ticks = offered.map(({ supplier, name, ports, email }) => {
    const hint = joinPresent([...ports.slice(0, MOST_PORTS), email ? 'e-mail' : 'no e-mail']);
    return { supplier, tick: checkbox(name, { hint }) };
  });
  // Reads the boxes anew at each call, so the check and the submission both go by what is ticked
  // at that moment.
  const ticked = () => ticks.filter(({ tick }) => tick.input.checked).map(({ supplier }) => supplier);
  const by = textInput({ type: 'date' });
  const notify = checkbox('E-mail the request to each supplier', { checked: true });

  function why(): string | null {
    // Also holds when no supplier is left to offer: there is then nothing to tick, and the form
    // cannot be sent.
    if (ticked().length === 0) return 'Choose at least one supplier';
    return ticked().length > MOST_ASKED ? 'Up to five suppliers' : null;
  }

  p6Sheet({
    eyebrow: `${order.number || 'Draft'} · quotes`,
    title: 'Ask for quotes',
    sub: 'Up to five suppliers. Each gets the request by e-mail in its own language.',
    fields: [
      ticks.length > 0
        ? stack(
            { gap: 2 },
            ticks.map(({ tick }) => tick),
          )
        : muted('There is no supplier left to ask. Add one under Suppliers.'),
      field('Quote by', by),
      notify,
    ],
    primary: 'Ask for quotes',
    why,
    async submit() {
      // The day is optional, and an empty date input is passed on as null.
      const options = { notify: notify.input.checked, by: by.value || null };
      const answer = await bridge.provQuotesAsk(ctx.mcId, order.qzid, ticked(), options);
      if (!answer.ok) return answer.error;
      // Counted apart from the quotes, because a supplier can be asked without an e-mail having
      // gone out. With the box unticked the part about e-mails is left out, so it does not read as
      // "0 sent".
      const sent = answer.emailed.filter((each) => each.sent).length;
      void done(
        ctx,
        joinPresent([`${plural(answer.quotes, 'supplier')} asked`, options.notify && `${plural(sent, 'e-mail')} sent`]),
      );
    },
  });
}
