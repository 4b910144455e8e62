/** The "Request payment" sheet. */
import { FileText, X } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { iconButton } from '#pages/kit/button';
import { dropZone } from '#pages/kit/drop-zone';
import { el, fill } from '#pages/kit/el';
import { amountInput, field, fieldGrid, select, textInput } from '#pages/kit/field';
import { fileNameOf } from '#pages/kit/format';
import { icon } from '#pages/kit/icon';
import { row, stack } from '#pages/kit/layout';
import { sheetNote } from '#pages/kit/sheets/card';
import { formSheet } from '#pages/kit/sheets/form';
import { truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { type PayreqAttachment, typedMinorStr } from '#shared/payment-requests/new-request';
import type { Payreq } from '#shared/payment-requests/records';
import { companyChoice, currencyList, sentWords } from './parts';
import { minorMoney } from './words';

/**
 * The toast in attach spells this number out as "Five", so change both together.
 */
const MOST_FILES = 5;

/**
 * `name` is only what the sheet shows; `file` is what goes out with the request and what
 * identifies the entry.
 */
interface Attached {
  name: string;
  file: PayreqAttachment;
}

/**
 * Until the amount parses, or while the field is empty, the general sentence stands in, so
 * half-typed text is never quoted back as money.
 */
function previewWords(typed: string, currency: string, companyName: string | undefined): string {
  const minor = typedMinorStr(typed, currency);
  if (!minor) return 'The payer sees the amount, your verified name and the bill.';
  return `The payer sees ${minorMoney(minor, currency)} to ${companyName || 'your company'}, your bill, and pays with one press when Tolvik vouches for your account.`;
}

/** Answers the new request, or null when the sheet was left. */
export async function openRequestSheet(
  mcId: number,
  options: { companyName?: string; currency?: string } = {},
): Promise<Payreq | null> {
  const amount = amountInput({ placeholder: '1,250.00' });
  const currency = currencyList(options.currency);
  const reference = textInput({ placeholder: 'INV 2026-0918 · Berth September', maxLength: 60 });
  const due = textInput({ type: 'date' });
  const payer = companyChoice('Nobody — I show the QR or share the link');
  const bill = attachments(mcId);
  const preview = sheetNote();
  // Reads both fields at the moment it runs. The currency has to trigger it as well as the amount,
  // since the same text is parsed and worded by currency.
  const paintPreview = () => fill(preview, previewWords(amount.value, currency.value, options.companyName));
  amount.addEventListener('input', paintPreview);
  currency.addEventListener('change', paintPreview);
  paintPreview();
  // The sheet opens without waiting for the list. If the list cannot be read, an empty one is
  // offered, which leaves the choice of nobody and the typed uid. `offer` can be passed bare
  // because it uses no `this`.
  void bridge.payreqTargets(mcId).then(payer.offer, () => payer.offer([]));

  // Set by create and read after the form is done, since the form's own result does not carry the
  // request. It stays null when the sheet is left or each attempt was refused.
  let created: Payreq | null = null;
  async function create(): Promise<string | null> {
    // The amount goes out as typed, not in minor units as the preview parses it. An empty date and
    // the empty uid that stands for nobody are both sent as null.
    const answer = await bridge.payreqCreate(mcId, {
      amount: amount.value,
      currency: currency.value,
      reference: reference.value,
      due: due.value || null,
      toUid: payer.uid() || null,
      files: bill.files(),
    });
    if (!answer.ok) return answer.error;
    created = answer.payreq;
    toast(created.to ? sentWords(created.to) : 'The request is ready — show it to the payer');
    return null;
  }

  const form = formSheet({
    title: 'Request payment',
    width: 520,
    body: [
      fieldGrid(2, field('Amount', amount), field('Currency', currency)),
      field('Reference', reference, { hint: 'Tolvik puts QZ-… in front of it — that finds the money in your bank.' }),
      bill.element,
      el('div', { class: 'pay-due-and-payer' }, field('Due', due), field('Send to a Tolvik company', payer.element)),
      preview,
    ],
    confirmLabel: 'Create the request',
    busyLabel: 'Creating…',
    focus: amount,
    // An objection to the payer's uid stops here and nothing is created; create runs only when the
    // objection is null.
    onSubmit: () => payer.objection() ?? create(),
  });
  await form.done;
  return created;
}

/** A list that attaches what is picked in it. */
function picker(first: string, entries: readonly Attached[], attach: (entry: Attached) => void): HTMLElement | null {
  // No entries gives null instead of an empty list, so a company without stored bills or documents
  // sees no useless picker.
  if (entries.length === 0) return null;
  const choices = entries.map(({ name }, index) => ({ value: String(index), label: name }));
  const list = select(choices, {
    label: first,
    placeholder: first,
    // Option values are positions in `entries`, as strings: "2" finds the third entry. Going back
    // to the first option makes the list ready for another pick, even of the same entry after its
    // removal. Setting selectedIndex from code fires no change event, so this does not run again.
    onChange(index) {
      const entry = entries[Number(index)];
      if (entry) attach(entry);
      list.selectedIndex = 0;
    },
  });
  return list;
}

function attachments(mcId: number): { element: HTMLElement; files(): PayreqAttachment[] } {
  // Keyed by the file reference. A Map keeps the order of insertion, so the files are sent in the
  // order in which their lines are shown.
  const attached = new Map<string, Attached>();
  const pickers = stack({ gap: 2 });
  const shown = stack({ gap: 1 });

  function attach(entry: Attached): void {
    // Two files with the same name but different paths get different keys and both stay; the same
    // path picked twice is one entry. The duplicate test comes before the limit, so picking an
    // attached file again when five are there brings no toast.
    const key = JSON.stringify(entry.file);
    if (attached.has(key)) return;
    if (attached.size >= MOST_FILES) {
      toast('Five files at most on one request');
      return;
    }
    // The entry and its line must go together, or a removed file would still be sent. `line` is
    // declared below, which works because this runs only on a press.
    const remove = () => {
      attached.delete(key);
      line.remove();
    };
    const line = row(
      {},
      icon(FileText),
      truncated(entry.name),
      iconButton(X, `Remove ${entry.name}`, { size: 'small', onClick: remove }),
    );
    attached.set(key, entry);
    shown.append(line);
  }

  function attachPaths(paths: readonly string[]): void {
    // Empty paths are dropped first. Each path is then judged alone: with none attached, a drop of
    // seven keeps the first five and refuses the other two.
    for (const path of paths.filter(Boolean)) attach({ name: fileNameOf(path, path), file: { path } });
  }

  async function offerStored(): Promise<void> {
    // A failed read counts as nothing stored: both pickers are left out, and dropping or choosing
    // a file still works.
    const stored = await bridge.payreqAttachables(mcId).catch(() => ({ bills: [], documents: [] }));
    const bills = stored.bills.map(({ bill, label }) => ({ name: label || 'A bill', file: { bill } }));
    const documents = stored.documents.map(({ id, label }) => ({
      name: label || 'A document',
      file: { invoiceId: id },
    }));
    fill(
      pickers,
      picker('Or a bill in To Pay…', bills, attach),
      picker('Or a document of the company…', documents, attach),
    );
  }

  const zone = dropZone({
    title: 'Drop the bill here, or choose a file',
    onFiles: (files) => attachPaths(files.map((file) => bridge.getPathForFile(file))),
    onChoose: async () => attachPaths(await bridge.billPickFiles('Attach the bill')),
  });
  // Not awaited, so the zone can be used at once and the pickers appear above the attached lines
  // when they are ready.
  void offerStored();
  return {
    element: field('The bill', stack({ gap: 2, class: 'pay-attachments' }, zone, pickers, shown)),
    files: () => [...attached.values()].map(({ file }) => file),
  };
}
