/** Giving an order to its supplier, and saying that it went some other way. */
import { FileDown, Mail, MessageCircle, Send } from 'lucide';
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { ShareFormat } from '#core/provisioning/orders/share';
import { iconTile } from '#pages/kit/avatar';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { field, fieldGrid, select, textArea, textInput } from '#pages/kit/field';
import type { Icon } from '#pages/kit/icon';
import { list, listRow } from '#pages/kit/list';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { docLanguageChoice, docLanguagesOn, firstDocLang } from '#shared/provisioning/document-languages';
import { isDeliveryPast } from '#shared/provisioning/order/rules';
import { LONGEST_NOTE } from '#shared/provisioning/vocabulary';
import { joinPresent, plural } from '#shared/text';
import { dayTime } from '#shared/written-days';
import type { ProvContext } from '../frame/context';
import { done, failed } from '../kit/answers';
import { p6Sheet } from '../kit/form-sheet';
import { viaWords } from '../words/order';
import { LANGUAGE_WORDS } from '../words/tables';
import { zonedIso } from '../words/time';
import type { OrderActions } from './actions';
import { sum } from './words/context';

/**
 * One row of the sheet. `format` is what the bridge is asked to make and `via` what the order
 * records, and they differ: the e-mail is made as 'eml' and recorded as 'email'.
 */
interface WayToShare {
  title: string;
  sub: string;
  icon: Icon;
  format: ShareFormat;
  /** As the order's record names it. */
  via: string;
  /**
   * The toast after the text, the PDF or the e-mail is ready. It must not claim that the supplier
   * has it.
   */
  said: string;
  /** What is now in the person's hands. Nothing here sends it. */
  made: string;
}

function waysToShare({ answer: { order, supplier } }: OrderDetail, language: string): WayToShare[] {
  const ways: WayToShare[] = [
    {
      title: 'Download the PDF',
      sub: 'The order with its lines, delivery and contact',
      icon: FileDown,
      format: 'pdf',
      via: 'pdf',
      said: 'The PDF is open',
      made: 'The PDF',
    },
    {
      title: 'E-mail the supplier',
      sub: `To ${supplier?.email || 'the supplier'} · opens in Mail with the PDF`,
      icon: Mail,
      format: 'eml',
      via: 'email',
      said: 'The e-mail is open in Mail — check it and send it',
      made: 'The e-mail',
    },
  ];
  // Parts orders stop here with the PDF and the e-mail. Others get the WhatsApp text as well, put
  // before both.
  if (order.kind === 'parts') return ways;
  const whatsApp: WayToShare = {
    title: 'Copy the WhatsApp text',
    sub: `For ${supplier?.whatsapp || 'the supplier'} · the order as a message in ${language}`,
    icon: MessageCircle,
    format: 'text',
    via: 'whatsapp',
    said: 'The WhatsApp text is copied — paste it to the supplier',
    made: 'The WhatsApp text',
  };
  return [whatsApp, ...ways];
}

/**
 * Null when the order has no sending on record, and the notes of both sheets then leave it out. A
 * sending without a time is told by its way alone.
 */
function sentWords({ answer: { order } }: OrderDetail, zone: string | null): string | null {
  const { send } = order;
  return send
    ? `sent ${joinPresent([send.at && dayTime(send.at, zone), `by ${viaWords(send.via ?? [])}`], ' ')}`
    : null;
}

/** Whichever way is taken first marks an approved order as sent. */
export function openShare(ctx: ProvContext, page: OrderDetail, actions: OrderActions): void {
  const { order, supplier } = page.answer;
  // The order's own language is offered before the supplier's. The variable follows the select
  // below and is read at the moment of sharing, so the last choice counts.
  let language = firstDocLang([order.language, supplier?.language]);
  // True while the next share should also mark the order: it is approved and the person may send
  // it. markSent sets it to false once that has worked, so a second share in the same sheet does
  // not mark again.
  let isToMark = order.state === 'approved' && actions.send;
  const marking = el('div', {}, 'Any of these marks the order as sent, also the PDF.');

  async function markSent(via: string): Promise<void> {
    // The step is recorded with the way just taken, such as ['pdf'].
    const answer = await bridge.provStep(ctx.mcId, order.qzid, 'send', { via: [via] });
    // A refusal leaves isToMark true, so the next share tries again and the banner keeps its first
    // text.
    if (failed(answer, 'Not marked sent')) return;
    isToMark = false;
    // The row is set up further down, but this runs only after a click, when it exists. It goes
    // because the order no longer needs marking by hand.
    markRow?.remove();
    // Not awaited: the sheet stays usable while the page behind it loads again.
    void ctx.reload();
  }

  // The order of steps matters: make the text or document, copy it if it is text, tell the person,
  // and only then mark. A failure on the way leaves the order unmarked.
  async function share({ format, via, said, made }: WayToShare): Promise<void> {
    const answer = await bridge.provShare(ctx.mcId, order.qzid, format, language);
    // Nothing was made, so there is nothing to tell or to mark.
    if (failed(answer, 'Not ready')) return;
    // A text that was not copied reached nobody.
    if (format === 'text') await navigator.clipboard.writeText(answer.text ?? '');
    toast(said);
    // isToMark is asked twice because markSent may change it in between. After a refusal it is
    // still true and the second line is skipped, so the sheet does not say that the order is
    // marked.
    if (isToMark) await markSent(via);
    if (!isToMark) fill(marking, `The order is marked as sent. ${made} is still to be sent to the supplier.`);
  }

  const languages = select(
    docLanguagesOn().map((value) => ({ value, label: LANGUAGE_WORDS[value] })),
    {
      value: language,
      // Only stores the choice; nothing is made until one of the ways is clicked.
      onChange(chosen) {
        language = chosen;
      },
    },
  );
  const markRow =
    isToMark || order.state === 'sent'
      ? listRow({
          start: iconTile(Send),
          title: 'Mark as sent…',
          subtitle: 'When you sent it another way',
          end: button('Mark as sent…', {
            // This sheet closes before the other opens, so the two never lie on top of each other.
            // `sheet` is assigned below, before anybody can click.
            onClick() {
              sheet.close();
              openMarkSent(ctx, page);
            },
          }),
        })
      : null;
  const ways = waysToShare(page, LANGUAGE_WORDS[language]).map((way) =>
    listRow({
      start: iconTile(way.icon),
      title: way.title,
      subtitle: way.sub,
      wrap: true,
      end: button(way.title, { onClick: () => share(way) }),
    }),
  );
  // Made ahead of the sheet because it is both its footer and the element that takes the focus.
  const close = button('Close', { kind: 'primary', onClick: () => sheet.close() });
  const sheet = openSheet({
    card: sheetCard({
      eyebrow: joinPresent([order.number || 'Order', supplier?.name]),
      title: 'Share with the supplier',
      note: joinPresent([
        order.number,
        supplier?.name,
        plural(order.lines.length, 'line'),
        sum(page, order.est_minor),
        sentWords(page, ctx.tz()),
      ]),
      body: [
        docLanguageChoice() && field('Language', languages, { hint: `${supplier?.name ?? 'The supplier'}’s language` }),
        isToMark &&
          isDeliveryPast(order, { today: ctx.st.today, tz: ctx.tz() }) &&
          banner({ tone: 'warn', text: 'Its delivery day has passed: agree on another with the supplier.' }),
        isToMark && banner({ text: marking }),
        list(ways, markRow),
        order.kind === 'parts' && muted('Parts orders have no WhatsApp text: the PDF and the e-mail only.'),
      ],
      footer: close,
      width: 640,
    }),
    focus: close,
  });
}

const HOWS = [
  { value: 'email', label: 'E-mail' },
  { value: 'whatsapp', label: 'WhatsApp' },
  { value: 'phone', label: 'Phone' },
  { value: 'in_person', label: 'In person' },
  { value: 'other', label: 'Another way' },
] as const;

/**
 * Marks an order that went out by a way the sheet did not offer. Unlike markSent it goes through
 * provMarkSent, which also takes a day, a time and a note.
 */
export function openMarkSent(ctx: ProvContext, page: OrderDetail): void {
  const { order, supplier } = page.answer;
  const name = order.number || 'The order';
  // Starts from the first way on record: 'whatsapp' is kept and everything else, also no record,
  // starts at e-mail.
  const how = select(HOWS, { value: order.send?.via?.[0] === 'whatsapp' ? 'whatsapp' : 'email' });
  const date = textInput({ type: 'date' });
  const time = textInput({ type: 'time' });
  const note = textArea({ rows: 2, maxLength: LONGEST_NOTE });
  const sent = sentWords(page, ctx.tz());

  // Gives the reason why the sheet cannot be submitted, or null. The order's state is asked first,
  // as no day or time could make up for it.
  function why(): string | null {
    if (order.state === 'sent') return 'It is marked as sent already';
    if (order.state !== 'approved') return 'Only an approved order is marked as sent';
    // A time alone points to no moment. A day without a time is accepted, and so is leaving both
    // empty.
    return time.value && !date.value ? 'Say the day too' : null;
  }

  p6Sheet({
    eyebrow: joinPresent([order.number || 'Order', supplier?.name]),
    title: `Mark as sent · ${order.number || 'the order'}`,
    sub: 'For an order you sent outside Tolvik: say how and when, and the order shows it.',
    fields: [
      fieldGrid(2, field('How', how, { wide: true }), field('Date', date), field('Time', time)),
      field('Note', note, { hint: 'Optional · kept on the order' }),
    ],
    note: sent && `${name} was ${sent}.`,
    primary: 'Mark as sent',
    why,
    async submit() {
      // Empty inputs give '', which is turned into null so that "not said" differs from a value.
      const [on, at] = [date.value || null, time.value || null];
      // Without a time the moment is counted from 00:00 of that day in the context's zone, while
      // `at` stays null, so the hour is not passed on as something the person said. Without a day
      // at_iso is null too.
      const answer = await bridge.provMarkSent(ctx.mcId, order.qzid, {
        how: how.value,
        on,
        at,
        at_iso: on && zonedIso(on, at ?? '00:00', ctx.tz()),
        note: note.value.trim() || null,
      });
      // The returned text tells the sheet what went wrong; after success nothing is returned.
      if (!answer.ok) return answer.error;
      void done(ctx, `${name} is marked as sent`);
    },
  });
}
