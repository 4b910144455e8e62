/** The search field at the top of the sidebar. */
import './search.css';
import { ArrowLeftRight, Building2, FileText, PanelLeft, Search } from 'lucide';
import { el, fill } from '#pages/kit/el';
import { affixed, textInput } from '#pages/kit/field';
import { type Icon, icon } from '#pages/kit/icon';
import { indexAfterKey, isShortcut, swallow } from '#pages/kit/keys';
import { isModalOpen } from '#pages/kit/sheets';
import { keyCap, truncated } from '#pages/kit/text';
import { region } from '#pages/navigation/frame';
import { clamp } from '#shared/values';
import { findHits, type Hit } from './hits';

const DEBOUNCE_MS = 140;
const CLOSE_AFTER_BLUR_MS = 120;
const SHORTEST_TEXT = 2;
const HITS_SHOWN = 14;
const HIT_ICONS: Record<Hit['kind'], Icon> = { company: Building2, tab: PanelLeft, txn: ArrowLeftRight, doc: FileText };

/**
 * Holds one search at a time. Typing restarts a timer, the timer starts findHits, and each batch
 * of hits is painted anew from `#hits` and `#selected`. Closing ends whatever is pending.
 */
class ShellSearch {
  /**
   * Must stay above `input`: fields are set up in order, and `input` reads the id of this element.
   */
  readonly list = el('div', { id: 'tc-search-results', role: 'listbox', 'aria-label': 'Results', hidden: '' });
  readonly input = textInput({
    type: 'search',
    placeholder: 'Search',
    label: 'Search companies, payments and documents',
    attributes: { role: 'combobox', 'aria-controls': this.list.id, 'aria-expanded': 'false' },
    onInput: () => this.#schedule(),
  });
  #hits: Hit[] = [];
  #selected = 0;
  #running = new AbortController();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    this.input.addEventListener('keydown', (event) => this.#onKey(event));
    this.input.addEventListener('blur', () => {
      // The wait lets focus settle. If it has come back to the field by then, the list stays open.
      setTimeout(() => document.activeElement !== this.input && this.#close(), CLOSE_AFTER_BLUR_MS);
    });
  }

  /**
   * Ends both halves of a search, the timer not yet fired and the reads already under way.
   * findHits looks at the signal after its reads, so an ended search shows nothing more.
   */
  #stop(): void {
    clearTimeout(this.#timer);
    this.#running.abort();
  }

  #schedule(): void {
    this.#stop();
    this.#selected = 0;
    this.#timer = setTimeout(() => this.#search(), DEBOUNCE_MS);
  }

  async #search(): Promise<void> {
    const text = this.input.value.trim();
    if (text.length < SHORTEST_TEXT) return this.#close();
    // A controller that has been aborted stays so, and each search therefore needs a new one.
    this.#running = new AbortController();
    await findHits(text, this.#running.signal, (hits) => {
      this.#hits = hits.slice(0, HITS_SHOWN);
      // The second batch begins with the same companies and tabs as the first, so a place chosen
      // in between still means the same hit there. With no hits the upper bound would be -1; the
      // inner Math.max makes it 0.
      this.#selected = clamp(this.#selected, 0, Math.max(0, this.#hits.length - 1));
      this.#paint();
    });
  }

  #paint(): void {
    const options = this.#hits.map((hit, place) => this.#option(hit, place));
    const nothing = el(
      'div',
      { class: 'tc-no-hit', role: 'option', 'aria-disabled': 'true' },
      'Nothing found on this Mac',
    );
    const selected = options[this.#selected];
    fill(this.list, options.length > 0 ? options : nothing);
    this.list.hidden = false;
    this.input.ariaExpanded = 'true';
    // Focus stays in the field, so this is how a screen reader learns which option is selected.
    // Every paint builds new options, and the reference has to be set again each time.
    this.input.ariaActiveDescendantElement = selected ?? null;
    selected?.scrollIntoView({ block: 'nearest' });
  }

  #option(hit: Hit, place: number): HTMLElement {
    const option = el(
      'div',
      { class: 'tc-hit', role: 'option', 'aria-selected': String(place === this.#selected) },
      icon(HIT_ICONS[hit.kind]),
      el('div', {}, truncated(hit.label), el('small', {}, truncated(hit.sub))),
    );
    // On the press, or the field's blur would close the list first.
    option.addEventListener('mousedown', () => this.#pick(hit));
    return option;
  }

  #onKey(event: KeyboardEvent): void {
    const hit = this.#hits[this.#selected];
    if (event.key === 'Escape') {
      swallow(event);
      this.#leave();
    } else if (hit && event.key === 'Enter' && !event.isComposing) {
      this.#pick(hit);
    } else if (hit && (event.key === 'ArrowDown' || event.key === 'ArrowUp')) {
      // Without this the arrow would also move the caret within the text.
      event.preventDefault();
      this.#selected = indexAfterKey(event.key, this.#selected, this.#hits.length, 'vertical');
      this.#paint();
    }
  }

  #pick(hit: Hit): void {
    this.#leave();
    hit.open();
  }

  #leave(): void {
    // Setting the value from code fires no input event, so clearing the field does not schedule
    // another search.
    this.input.value = '';
    this.#close();
    this.input.blur();
  }

  #close(): void {
    this.#stop();
    this.#hits = [];
    this.list.hidden = true;
    this.input.ariaExpanded = 'false';
    this.input.ariaActiveDescendantElement = null;
  }
}

export function initShellSearch(): void {
  const { input, list } = new ShellSearch();
  fill(region('tc-search'), affixed(input, { start: icon(Search, { size: 14 }), end: keyCap('⌘K') }), list);
  document.addEventListener('keydown', (event) => {
    // With a dialog open the shortcut is left alone, so focus is not pulled out of it.
    if (!isShortcut(event, 'k') || isModalOpen()) return;
    event.preventDefault();
    input.focus();
    input.select();
  });
}
