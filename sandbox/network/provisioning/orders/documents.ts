/** An order as its supplier reads it: a message, a PDF, or an e-mail that holds the PDF. */
import { createMimeMessage } from 'mimetext';
import { PDFDocument } from 'pdf-lib';
import { LEFT, RIGHT, Sheet } from '#sandbox/model/samples/sheet';
import { MAKER_DOMAIN } from '#shared/addresses';
import { moneyIn } from '#shared/budget/words/document-money';
import type { OrderBody, OrderLine } from '#shared/provisioning/records';
import { collapseSpaces } from '#shared/text';
import { isKeyOf, record, text } from '#shared/values';
import { dayIn } from '#shared/written-days';
import { grouped } from '#shared/written-money';
import { timeIn } from '#shared/zones';
import type { Books } from '../books';
import { docWords } from './order-sheet';

/**
 * Marks and words of one language together, as docWords merges them, so the helpers below need
 * only this one argument.
 */
type Words = ReturnType<typeof docWords>;
type Group = keyof Words['groups'];

const ACCENT = '#16466b';
/**
 * Several categories share a heading: champagne and wine both land under drinks. A category that
 * is not listed here falls through to the order's kind.
 */
const GROUP_OF_CATEGORY: Record<string, Group> = {
  fresh: 'fresh',
  dairy: 'fresh',
  frozen: 'frozen',
  dry: 'dry',
  champagne: 'drinks',
  wine: 'drinks',
  spirit: 'drinks',
  beverage: 'drinks',
  spare: 'parts',
};
/**
 * Used when the item has no listed category, as for a line without an item. Any other kind of
 * order ends under stores.
 */
const GROUP_OF_KIND: Record<string, Group> = { provisions: 'dry', parts: 'parts' };

/** The order in finished sentences. */
interface Letter {
  title: string;
  /**
   * Serves as the PDF's title and the mail's subject. The plain message leaves it out.
   */
  subject: string;
  from: string;
  /**
   * Holds none to three lines. Messages drop the paragraph when it is empty.
   */
  delivery: string[];
  groups: { heading: string; lines: string[] }[];
  total: string;
  closing: string[];
}

/**
 * Puts values into a template's {name} markers. A marker without a value becomes empty, and the
 * spaces are collapsed afterwards. The replacement is a function, so a "$" in a value stays
 * literal.
 */
function filled(template: string, values: Record<string, string>): string {
  return collapseSpaces(template.replace(/\{(\w+)\}/g, (_, name) => values[name] ?? ''));
}

/**
 * Writes thousandths as a number in the language's marks. 1050 gives the remainder "050", cut to
 * "05", so 1.05 with a point as decimal mark. 2000 leaves no decimals, and then the mark is
 * dropped too.
 */
function quantityIn(milli: number, { number }: Words): string {
  const decimals = String(milli % 1000)
    .padStart(3, '0')
    .replace(/0+$/, '');
  return grouped(Math.floor(milli / 1000), number.thousands) + (decimals && number.decimal + decimals);
}

function deliveryLines(books: Books, { deliver }: OrderBody, words: Words): string[] {
  const { from, to, place, berth, contact } = deliver ?? {};
  const day = (at: string) => dayIn(at, books.timeZone, words.mons);
  const time = (at: string) => timeIn(at, books.timeZone);
  // The end repeats its day only when it differs from the start's day in the yacht's time zone.
  // From 08:00 to 11:00 on one day, the end is just 11:00.
  const until = to && from && day(to) === day(from) ? time(to) : to && `${day(to)} ${time(to)}`;
  // A known place code is put in the language, any other text stands as written, and the berth
  // follows after a comma.
  const where = [isKeyOf(place, words.places) ? words.places[place] : place, berth].filter(Boolean).join(', ');
  // Without a start there is no delivery line, even if an end is known. Without an end, the dash
  // that would close the line is cut off.
  return [
    from && filled(words.deliver, { from: `${day(from)} ${time(from)}`, to: until ?? '' }).replace(/ –$/, ''),
    where && filled(words.place, { place: where }),
    contact && filled(words.contact, { contact: books.nameOf(contact) ?? contact }),
  ].flatMap((line) => line || []);
}

function letterOf(books: Books, order: OrderBody, language: string): Letter {
  const words = docWords(language);
  const itemOf = (line: OrderLine) => books.find('prov.item', line.item)?.body;
  // High value outranks the category, so a champagne marked high_value is listed there and not
  // under drinks. After that come the category, the order's kind, and stores.
  const groupOf = (line: OrderLine): Group => {
    const { cat, high_value } = itemOf(line) ?? {};
    if (high_value) return 'high_value';
    return GROUP_OF_CATEGORY[cat ?? ''] ?? GROUP_OF_KIND[order.kind] ?? 'stores';
  };
  const lineOf = (line: OrderLine) => {
    const item = itemOf(line);
    const units = isKeyOf(line.unit, words.units) ? words.units[line.unit] : null;
    // Exactly 1000 thousandths takes the first form, the singular. 500 and 1500 both take the
    // second. A unit without a translation is shown as written.
    const unit = units?.[line.qty_milli === 1000 ? 0 : 1] ?? line.unit ?? '';
    const name = text(record(item?.names)[language]) || line.text;
    const part = order.kind === 'parts' && text(item?.part);
    const ordered = words.line.replace('{qty}', quantityIn(line.qty_milli, words));
    // The marker goes together with the space before it, so a line without a unit has no double
    // gap. Functions as replacements keep a "$" in a name literal.
    const said = ordered.replace(' {unit}', () => unit && ` ${unit}`).replace('{text}', () => name);
    return part ? `${said} (${filled(words.part_no, { part })})` : said;
  };
  const names = { number: order.number ?? '', yacht: books.company.name };
  return {
    title: filled(words.title, names),
    subject: filled(words.subject, names),
    from: filled(words.from, names),
    delivery: deliveryLines(books, order, words),
    groups: [...Map.groupBy(order.lines, groupOf)].map(([group, lines]) => ({
      heading: words.groups[group],
      lines: lines.map(lineOf),
    })),
    total: words.total.replace('{est}', () => moneyIn(order.est_minor, order.currency, words)),
    closing: [...(record(order.intl).exemption_note ? [words.exemption] : []), words.thanks],
  };
}

/**
 * Joins the lines of a paragraph with single breaks and the paragraphs with a blank line.
 */
function messageOf({ title, from, delivery, groups, total, closing }: Letter): string {
  const goods = groups.map(({ heading, lines }) => [heading, ...lines.map((line) => `- ${line}`)]);
  const paragraphs = [[title, from], delivery, ...goods, [total], closing].filter((lines) => lines.length > 0);
  return paragraphs.map((lines) => lines.join('\n')).join('\n\n');
}

async function pdfOf(letter: Letter): Promise<Buffer> {
  const pdf = await PDFDocument.create();
  pdf.setTitle(letter.subject);
  const sheet = new Sheet(pdf, ACCENT);
  // Moves down first and then writes at the sheet's current height, so the order of the calls is
  // the layout. A size in the style replaces the 10.5.
  const write = (line: string, above: number, style: Parameters<Sheet['text']>[3] = {}) => {
    sheet.advance(above);
    // The built-in fonts have no narrow space.
    sheet.text(line.replace(/\s/g, ' '), style.align === 'right' ? RIGHT : LEFT, sheet.y, { size: 10.5, ...style });
  };
  write(letter.title, 86, { size: 22, color: sheet.accent });
  write(letter.from, 22, { size: 13, bold: true });
  sheet.advance(10);
  for (const line of letter.delivery) write(line, 16);
  for (const { heading, lines } of letter.groups) {
    write(heading, 32, { bold: true, color: sheet.accent });
    sheet.rule(sheet.y + 6);
    sheet.advance(6);
    for (const line of lines) write(line, 17);
  }
  write(letter.total, 34, { size: 12, bold: true, align: 'right' });
  sheet.advance(14);
  for (const line of letter.closing) write(line, 16);
  // pdf-lib gives a Uint8Array, whose toString knows no base64. The caller needs a Buffer for
  // that.
  return Buffer.from(await pdf.save());
}

function mailOf(letter: Letter, to: string | null | undefined, pdf: { filename: string; data: string }): string {
  const mail = createMimeMessage();
  mail.setSender({ name: letter.from, addr: `orders@${MAKER_DOMAIN}` });
  if (to) mail.setRecipient(to);
  mail.setSubject(letter.subject);
  // Has a mail program open it as a message still to be sent.
  mail.setHeader('X-Unsent', '1');
  mail.addMessage({ contentType: 'text/plain', encoding: '8bit', data: messageOf(letter) });
  // Base64 in a mail is broken into lines of 76 characters: 100 characters become 76 and 24. The
  // data comes after the spread so that the broken text replaces the unbroken one.
  mail.addAttachment({ ...pdf, contentType: 'application/pdf', data: pdf.data.replace(/.{76}/g, '$&\r\n') });
  return mail.asRaw();
}

/**
 * All three formats come from one letter, so they say the same. The text returns before any PDF is
 * made, and the e-mail carries the same PDF that would be handed out alone. Nothing here marks the
 * order as sent; `sent` only reports whether it already was.
 */
export async function sharedOrder(books: Books, order: OrderBody, format: 'text' | 'pdf' | 'eml', language: string) {
  const letter = letterOf(books, order, language);
  const sent = Boolean(order.send);
  if (format === 'text') return { text: messageOf(letter), sent };
  const name = order.number ?? 'order';
  const pdf = { filename: `${name}.pdf`, data: (await pdfOf(letter)).toString('base64') };
  if (format === 'pdf') return { content_b64: pdf.data, filename: pdf.filename, content_type: 'application/pdf', sent };
  const to = books.find('prov.supplier', order.supplier)?.body.email;
  return { eml: mailOf(letter, to, pdf), filename: `${name}.eml`, sent };
}
