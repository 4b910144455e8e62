/** The screen of an issue while it runs. */
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { row, withAside } from '#pages/kit/layout';
import { progressBar } from '#pages/kit/progress';
import { muted } from '#pages/kit/text';
import { DOCUMENTS } from '../documents';
import { checkRow, markedEyebrow } from '../parts';
import type { Flow } from '../steps/draft';
import { summaryCard } from '../steps/summary';
import type { RunStep } from './details';

export interface Run {
  stopAsked: boolean;
  cancelAsked: boolean;
  /** Adds a line to the list, and answers the way to say what became of it. */
  add(step?: RunStep): (step: RunStep) => void;
}

export function showRun({ desk, draft }: Flow): Run {
  const { title } = DOCUMENTS[draft.kind];
  const named = title.replace(/^(Bank|Account)/, (word) => word.toLowerCase());
  const list = el('div', { class: 'st-checks' });
  // These stay in place while the count moves, or a press could fall between two of their kind.
  const ways = row(
    { gap: 4 },
    linkButton('Stop — use what we have', () => Object.assign(run, { stopAsked: true })),
    linkButton('Cancel — issue nothing', () => Object.assign(run, { stopAsked: true, cancelAsked: true })),
  );
  ways.hidden = true;

  const run: Run = {
    stopAsked: false,
    cancelAsked: false,
    add(first) {
      const line = list.appendChild(el('div'));
      const set = ({ state, title: words, sub, progress }: RunStep) => {
        const bar = progress !== undefined && progressBar({ label: words, value: progress });
        fill(line, checkRow(state, words, [sub, bar]));
        ways.hidden = !bar;
      };
      if (first) set(first);
      return set;
    },
  };

  const main = card(
    { class: 'st-open' },
    markedEyebrow('now', 'Issue'),
    el('h3', {}, draft.kind === 'pack' ? 'Making the close pack…' : `Issuing the ${named}…`),
    list,
    ways,
    muted('Stay on this tab until it is done — the bank is asked from here.'),
  );
  const waiting = button('Issuing…', { size: 'large', disabled: true, attributes: { class: 'st-sign' } });
  desk.show(title, withAside(main, summaryCard(draft, waiting)));
  desk.surface.root.scrollTop = 0;
  return run;
}
