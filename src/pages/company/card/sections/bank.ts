/** Where the company says that it is paid, and the banks that are connected. */
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { section } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { unique } from '#shared/collections';
import { isPersonalCard } from '#shared/company/card/paths';
import { BANK_DETAIL_KEYS, type CardConnection, type CompanyCard } from '#shared/company/card/records';
import { capitalize } from '#shared/text';
import { isKeyOf, isRecord, record, text } from '#shared/values';
import { itemRow, items, subheading } from '../../parts';
import type { CardContext } from '../context';
import { line, pointer } from '../lines';
import { connectionDetails } from '../words';

/**
 * All the details are one value at this path. Every line below therefore saves the whole record,
 * and a refusal is noted under this one key whichever line was changed.
 */
const PATH = 'bank.details';
const DETAIL_LABELS = { holder: 'Account holder', bank: 'Bank', iban: 'IBAN', bic: 'BIC', notes: 'Notes' };
const NOT_KEPT_YET = `Bank details are kept on the new company card once ${SERVICE_NAME} has it; the connections are below.`;

export function bank(context: CardContext): HTMLElement {
  const { card, mode } = context.view;
  // The card may carry no bank part at all; that reads as no connections, and the section says so.
  const rows = (card.bank?.connections ?? []).map((connection) => connectionRow(card, connection));
  const otherwise = isPersonalCard(card)
    ? 'Open Banking from your account’s tabs'
    : 'Open Banking from the company’s tabs';
  return section(
    { title: 'Bank', subtitle: mode !== 'live' && NOT_KEPT_YET },
    mode === 'live' && bankDetails(context),
    subheading('Connected banks and receiving accounts'),
    rows.length > 0 ? items(rows) : muted('No bank connected yet.'),
    pointer(context, 'Connections and accounts → Banking', 'bank', otherwise),
  );
}

function bankDetails(context: CardContext): Content {
  // Read at each use: a save sends all the details, and must not put back one that has changed since the paint.
  const details = () => record(context.view.card.bank?.details);
  // Details outside the known keys get a line too, except nested records, which a text field can't
  // hold. Those are not drawn, but a save still carries them along.
  const others = Object.keys(details()).filter((key) => !isRecord(details()[key]));

  // Starts from the newest details and changes one key; null takes the key out. From an IBAN and a
  // BIC, clearing the BIC sends the IBAN alone; clearing the IBAN as well sends null, not an empty
  // record.
  function save(key: string, value: string | null): Promise<void> {
    const next = { ...details(), [key]: value };
    if (value === null) delete next[key];
    return context.edit([{ kind: 'set', path: PATH, value: Object.keys(next).length > 0 ? next : null }], PATH);
  }

  // The known keys come first, in their fixed order, and a key found in both lists gets one line.
  // A key without a label is shown by its own name, so `sort_code` reads “sort code”.
  const lines = unique([...BANK_DETAIL_KEYS, ...others]).map((key) =>
    line(context, {
      label: isKeyOf(key, DETAIL_LABELS) ? DETAIL_LABELS[key] : key.replaceAll('_', ' '),
      path: PATH,
      // A function, so that the line reads the value when it needs it and not once at the paint.
      value: () => text(details()[key]),
      input: key === 'notes' ? 'multiline' : 'text',
      readOnly: !context.view.full,
      save: (value) => save(key, value),
    }),
  );
  const heading = isPersonalCard(context.view.card)
    ? 'Where you are paid — what others pay you to'
    : 'The account holder, as the company states it';
  return [subheading(heading), ...lines];
}

/**
 * The title is the connection's label, or else its kind with a capital, or else “Bank”. An active
 * status goes unsaid; any other gets a chip. The row has no links, as connections are managed on
 * the banking screen.
 */
function connectionRow(card: CompanyCard, connection: CardConnection): HTMLElement {
  const { label, bank_kind: kind, status } = connection;
  const title = [label || capitalize(kind || 'bank'), status && status !== 'active' && chip(status)];
  return itemRow(title, connectionDetails(card, connection), null);
}
