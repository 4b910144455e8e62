/*
 * Lists the papers that were folded into one document and lets a person separate them again.
 * `foldedPapers` hands back an empty element at once and fills it when the bridge answers, so a
 * caller can place it without waiting. Separating does not touch the list here: `onSeparated` has
 * to redraw it.
 */
import type { FoldedPaper } from '#core/documents/consolidate/separate';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { dayWord, fmtMoney, ipcErrorText } from '#pages/kit/format';
import { row, spacer, stack } from '#pages/kit/layout';
import { eyebrow, muted, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { readableFileName } from '#shared/file-names';
import { joinPresent } from '#shared/text';

function wordsOf({ vendorName, invoiceNumber, issueDate, total, currency, fileName }: FoldedPaper): string {
  // Only null means that no total was read. A total of 0 is still written.
  const sum = total === null ? null : fmtMoney(total, currency);
  // Copies mostly say the same, and then only their files tell them apart.
  return joinPresent([invoiceNumber ?? vendorName, dayWord(issueDate), sum, readableFileName(fileName ?? '')], ' · ');
}

/** The papers that were taken for copies of this document. A person who knows better takes one out again. */
export function foldedPapers(invoiceId: number, mayChange: boolean, onSeparated: () => unknown): HTMLElement {
  const host = el('div', {});

  function line(paper: FoldedPaper): HTMLElement {
    const separate = async () => {
      // The order matters: if this call fails, neither the toast nor the redraw follows.
      await bridge.invoiceSeparate(invoiceId, paper.foldId);
      toast('It is a document of its own again');
      await onSeparated();
    };
    const title = 'It is no copy: list it as a document of its own';
    return row(
      {},
      truncated(wordsOf(paper)),
      spacer(),
      mayChange && button('Separate', { size: 'small', title, onClick: separate }),
    );
  }

  function show(papers: FoldedPaper[]): void {
    // Without papers the host stays empty, heading included.
    if (papers.length > 0) fill(host, stack({ gap: 1 }, eyebrow('Taken for copies of it'), papers.map(line)));
  }

  // The second handler catches a failed read, and its words take the list's place.
  bridge.invoiceFolded(invoiceId).then(show, (error) => fill(host, muted(ipcErrorText(error))));
  return host;
}
