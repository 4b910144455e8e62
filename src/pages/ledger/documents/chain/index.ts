/** The "Documents" section of one payment: what stands behind it, and whether that documents it. */

import { Ellipsis, Paperclip } from 'lucide';
import type { TxnCompliance } from '#core/documents/compliance/reports';
import type { TransactionLink } from '#core/documents/transaction-links';
import { bridge } from '#pages/kit/bridge';
import { button, iconButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, classes, el } from '#pages/kit/el';
import { row, spacer, stack } from '#pages/kit/layout';
import { openMenu } from '#pages/kit/menu';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import type { BankDocument } from '#shared/bank-records';
import { clip } from '#shared/text';
import { openAttachSheet } from './attach';
import { confirmationButton } from './confirmation';
import { type ChainContext, docWriteMode, type WriteMode } from './context';
import {
  activeLinks,
  exemptDetail,
  isExempt,
  looseLinks,
  STATUSES,
  type Status,
  statusTitle,
  statusWords,
  suggestedRoleFor,
} from './model';
import { buildTimeline } from './timeline';
import { verificationColumn } from './verification';
import './chain.css';

const ATTACHMENT_NAME_LENGTH = 36;

/** Appends the section to the holder. Draws nothing when the payment's record cannot be read. */
export async function renderChainSection(holder: HTMLElement, ctx: ChainContext): Promise<void> {
  const record = await bridge.complianceGet(ctx.managedId, ctx.transferId).catch(() => null);
  if (!record) return;
  // The mode sets what can be changed below: `none` draws no actions, `outbox` only the button
  // that adds a document, and `full` also the status menu and the other links.
  const mode = docWriteMode();
  // An exempt payment without active links gets a single line in place of the timeline. Once a
  // document is linked, the timeline is drawn even if the payment is exempt.
  const isBare = isExempt(record) && activeLinks(record).length === 0;
  const main = stack(
    {},
    isBare ? exemptLine(ctx, record, mode) : buildTimeline(ctx, record, mode),
    alsoAttached(ctx, record, mode),
  );
  // May be empty; the columns then get the class `solo`, as there is just one.
  const verification = verificationColumn(ctx, record, mode);
  holder.append(
    stack(
      { class: 'chain' },
      head(ctx, record, mode),
      el('div', { class: classes('chain-columns', !verification && 'solo') }, main, verification),
      mode !== 'none' && actions(ctx, mode),
    ),
  );
}

/**
 * The confirmation needs a stored payment, so the button is missing when the context has no
 * transaction or the transaction has no id.
 */
function head(ctx: ChainContext, record: TxnCompliance, mode: WriteMode): HTMLElement {
  const { tone } = STATUSES[record.status];
  return row(
    { wrap: true },
    strong('Documents'),
    chip(statusWords(record), tone, { title: statusTitle(record) }),
    spacer(),
    ctx.txn?.id ? confirmationButton(ctx.managedId, ctx.txn) : null,
    mode === 'full' &&
      iconButton(Ellipsis, 'Documentation options', {
        size: 'small',
        attributes: { 'aria-haspopup': 'menu' },
        onClick: (anchor) => openOverrideMenu(anchor, ctx, record),
      }),
  );
}

/**
 * “Change” is offered only for an exemption set by hand. One that was set automatically can still
 * be overridden from the menu in the head, which opens the same choices.
 */
function exemptLine(ctx: ChainContext, record: TxnCompliance, mode: WriteMode): HTMLElement {
  const note = exemptDetail(record);
  const onClick = (anchor: HTMLElement) => openOverrideMenu(anchor, ctx, record);
  return row(
    { wrap: true },
    chip(statusWords(record)),
    note && muted(note),
    mode === 'full' && record.source === 'manual' && button('Change', { size: 'small', onClick }),
  );
}

/**
 * Serves both the menu button in the head and “Change”. The undo entry and its separator appear
 * only when the present status was set by hand, as there is otherwise nothing to take back.
 */
function openOverrideMenu(anchor: HTMLElement, ctx: ChainContext, { source }: TxnCompliance): void {
  const choice = (label: string, status: Status | null) => ({
    label,
    // A null status withdraws the manual mark. The override is awaited before the repaint, which
    // would otherwise read the old record; if it fails, neither the toast nor the repaint follows.
    async onSelect() {
      await bridge.complianceOverride(ctx.managedId, ctx.transferId, status);
      toast(status ? `Marked: ${STATUSES[status].words}` : 'Returned to automatic status');
      await ctx.repaint();
    },
  });
  openMenu(
    anchor,
    [
      { heading: 'Set documentation status' },
      choice('Mark as own funds', 'exempt_own_funds'),
      choice('Documentation not required (fee)', 'exempt_fee'),
      source === 'manual' && 'separator',
      source === 'manual' && choice('Requires documentation (undo)', null),
    ],
    { label: 'Documentation options', align: 'end' },
  );
}

/**
 * Lists the bank's attachments that are not held here yet, followed by the local links that
 * `looseLinks` picks out against the record. Returns null when there are none, so that the heading
 * does not stand alone.
 */
function alsoAttached(ctx: ChainContext, record: TxnCompliance, mode: WriteMode): Child {
  const onRemove = (link: TransactionLink) => removeLink(ctx, link);
  const chips = [
    ...ctx.uncachedBank.map((attachment) => bankAttachmentChip(ctx, attachment)),
    ...looseLinks(ctx.localLinks, record).map((link) => ctx.makeLinkChip(link, onRemove)),
  ];
  if (chips.length === 0) return null;
  // Without write access the row gets a class of its own, since the chips are built with the same
  // removal handler in every mode.
  const look = { wrap: true, gap: 1, class: classes(mode === 'none' && 'chain-read-only') } as const;
  return stack({ gap: 1 }, eyebrow('Also attached'), row(look, chips));
}

/**
 * The label is clipped to 36 characters, so the title carries the full name.
 */
function bankAttachmentChip(ctx: ChainContext, attachment: BankDocument): HTMLElement {
  return chip(clip(attachment.name, ATTACHMENT_NAME_LENGTH), 'neutral', {
    icon: Paperclip,
    title: `Preview “${attachment.name}” (fetched from bank on click)`,
    // Repaints once the click has been dealt with, because the attachment may by then be held on
    // this computer and belong elsewhere in the section. A rejected click skips the repaint.
    onClick: () => ctx.onBankAttachmentClick(attachment).then(ctx.repaint),
  });
}

/**
 * Declining leaves the link and the drawing untouched. The repaint waits for the removal, so that
 * it does not show the link again.
 */
async function removeLink({ repaint }: ChainContext, link: TransactionLink): Promise<void> {
  const message = `Remove “${link.display_name ?? ''}” from this transaction?`;
  if (!(await confirmSheet({ title: 'Remove link', message, confirmLabel: 'Remove', danger: true }))) return;
  await bridge.linksRemove(link.id);
  await repaint();
}

/**
 * Called only when the mode is not `none`. The suggested role is worked out at the click and
 * merely preselects a choice in the sheet.
 */
function actions(ctx: ChainContext, mode: WriteMode): HTMLElement {
  const quiet = { kind: 'quiet', size: 'small' } as const;
  return row(
    { wrap: true, gap: 1, class: 'chain-actions' },
    button('+ Add document', { size: 'small', onClick: () => openAttachSheet(ctx, suggestedRoleFor(ctx)) }),
    mode === 'full' && [
      ctx.crmLoggedIn && button(`+ Link a ${SERVICE_NAME} invoice`, { ...quiet, onClick: () => ctx.openCrmPicker() }),
      button('Reveal folder', {
        ...quiet,
        title: 'Open the local folder for this client in Finder',
        // Takes the id of the bank alone, so the folder is the client's and not that of this
        // payment.
        onClick: () => bridge.linksRevealFolder(ctx.managedId),
      }),
    ],
  );
}
