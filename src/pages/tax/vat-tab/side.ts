/** The panel beside the run. It shows one document, the documents behind a figure, or the VAT profile. */
import { X } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button, iconButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { loadingState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { askBeforeClosing } from '#pages/kit/unsaved';
import type { TaxCompany } from '../company';
import { vatProfileCard } from '../profile';
import { documentList, type Figure } from './cards';
import { type ComparedPaper, documentBlocks } from './document';
import { askedAbout } from './law';
import type { TabRun } from './run';

interface OpenedProfile {
  card: HTMLElement;
  onSaved: () => unknown;
}

/** By company. What is chosen there and not saved yet outlives a look at a document, an Escape or another screen. */
const profiles = new Map<number, OpenedProfile>();

const isUnsaved = ({ card }: OpenedProfile) => card.querySelector('[data-unsaved]') !== null;
const holdsUnsaved = () => [...profiles.values()].some(isUnsaved);

function profileCardOf(mcId: number, onSaved: () => unknown): HTMLElement {
  askBeforeClosing(holdsUnsaved);
  const earlier = profiles.get(mcId);
  if (earlier && isUnsaved(earlier)) {
    earlier.onSaved = onSaved;
    return earlier.card;
  }
  const profile: OpenedProfile = { card: vatProfileCard(mcId, () => profile.onSaved()), onSaved };
  profiles.set(mcId, profile);
  return profile.card;
}

const rowOf = (within: HTMLElement, key: string) =>
  within.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`);

interface SideOptions {
  company: TaxCompany;
  run: TabRun;
  /** Holds the run's rows. The focus goes back to the one from which the panel was opened. */
  main: HTMLElement;
  proRataPct(): number | null;
  /** What is open has changed, and is marked among the run's rows. */
  onChange(): void;
  onProfileSaved(): unknown;
  openLibrary(): void;
}

export function runSide({ company, run, main, proRataPct, onChange, onProfileSaved, openLibrary }: SideOptions) {
  const element = el('aside', { class: 'tax-side', hidden: '', tabindex: -1 });
  let openId: number | null = null;
  /** Whose documents the panel lists, or leads back to from one of them. */
  let openFigure: Figure | null = null;

  function show(title: string, content: Content, action?: HTMLElement): void {
    element.hidden = false;
    element.setAttribute('aria-label', title);
    fill(element, card({ title, actions: [action, iconButton(X, 'Close', { onClick: close })] }, content));
    element.focus({ preventScroll: true });
  }

  function close(): void {
    if (element.hidden) return;
    element.hidden = true;
    fill(element);
    const [id, figure] = [openId, openFigure];
    if (id !== null && figure) {
      // There may be more to put right in the list.
      openDocuments(figure);
      rowOf(element, `document-${id}`)?.focus();
      return;
    }
    openId = null;
    openFigure = null;
    onChange();
    rowOf(main, figure?.key ?? `document-${id}`)?.focus({ preventScroll: true });
  }

  function openProfile(): void {
    openId = null;
    openFigure = null;
    onChange();
    show('VAT profile', el('div', { 'data-let-go': '' }, profileCardOf(company.managedClientId, onProfileSaved)));
  }

  function openDocuments(figure: Figure): void {
    const documents = run.prepared?.preview.items.documents ?? [];
    openId = null;
    openFigure = figure;
    onChange();
    const listed = documents.filter(({ invoiceId }) => figure.documents.includes(invoiceId));
    show(figure.title, documentList(listed, showDocument));
  }

  async function showDocument(invoiceId: number, known?: ComparedPaper): Promise<void> {
    openId = invoiceId;
    onChange();
    show('Document', loadingState('Reading what the law says…'));
    const answer = await bridge.vatDetermination(invoiceId).catch(() => null);
    if (openId !== invoiceId) return;
    if (!answer) return show('Document', muted('This document has no VAT answer yet.'));
    const preview = run.prepared?.preview;
    const listed = preview?.items.documents.find((entry) => entry.invoiceId === invoiceId) ?? known;
    const asked = preview?.summary.review.find((entry) => entry.invoiceId === invoiceId);
    const onChanged = async () => {
      await run.prepareAgain();
      if (openId === invoiceId) await showDocument(invoiceId, known);
    };
    show(
      `${answer.direction === 'sale' ? 'Issued invoice' : 'Invoice'} · ${dayWord(answer.date)}`,
      documentBlocks({
        company,
        answer: askedAbout(answer, asked?.reasons),
        listed,
        proRataPct: proRataPct(),
        openOther: (other) => showDocument(other.invoiceId, other),
        onChanged,
      }),
      button('Open in Documents', { kind: 'quiet', size: 'small', onClick: openLibrary }),
    );
  }

  return {
    element,
    openId: () => openId,
    openProfile,
    openDocuments,
    openDocument(invoiceId: number): Promise<void> {
      openFigure = null;
      return showDocument(invoiceId);
    },
    close,
    /** The profile is of no period, and stays. */
    closeDocuments(): void {
      const isOfPeriod = openId !== null || openFigure !== null;
      openFigure = null;
      if (isOfPeriod) close();
    },
  };
}
