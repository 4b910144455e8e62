/** The window's head over a company's dashboard. */

import { openCompanyCard } from '#pages/company/card/open';
import { share } from '#pages/company/structure/model';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { el, fill } from '#pages/kit/el';
import { repaint } from '#pages/kit/redraw/repaint';
import type { Surface } from '#pages/kit/surfaces';
import { toneOf } from '#pages/kit/tone';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import { openSyncCenter } from '#pages/sync/centre';
import { plainPill } from '#pages/sync/company-words';
import { now } from '#shared/clock';
import { unique } from '#shared/collections';
import { countryName } from '#shared/countries';
import { localDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { factValue } from '#shared/vessel/facts';
import { longWeekdayText } from '#shared/written-days';
import type { LayoutEditor } from './editor';
import type { DashboardView } from './view';

const HELP = 'Drag a widget by its handle to move it. Your layout follows you to every Mac.';

interface HeaderActions {
  editor: LayoutEditor;
  /**
   * Called by the "Done" button. It has to end the edit itself, as the header only reads
   * `isEditing`.
   */
  done(): unknown;
}

/** Who owns or manages the company, or whose account it is. */
function parentLine({ d: { parents, company, label } }: DashboardView): string | null {
  // An owner comes before any other parent, wherever it is in the list; without one, the first
  // parent is used.
  const parent = parents.find(({ relation }) => relation === 'owns') ?? parents[0];
  if (parent?.relation === 'manages') return `Managed by ${parent.label}`;
  // A share that is null is left out, which is different from a share of 0: that one is still
  // written.
  if (parent) return joinPresent([parent.label, `owned${parent.shareBp === null ? '' : ` ${share(parent.shareBp)}`}`]);
  const { legalName } = company;
  return legalName && legalName !== label ? `Account holder · ${legalName}` : null;
}

function headerFacts({ d: { vessel, company, banks } }: DashboardView): string[] {
  // The vessel's flag goes before the country of the company that owns it.
  const country = factValue(vessel, 'flag') ?? company.country;
  return [
    joinPresent([country && countryName(country), factValue(vessel, 'use')?.toLowerCase()]),
    unique(banks.map(({ name }) => name)).join(' · '),
  ].filter(Boolean);
}

/** Left out where the head has no room for it. */
function dayChip(): HTMLElement {
  const element = chip(longWeekdayText(localDay()));
  element.classList.add('tc-spare');
  return element;
}

/** Answers what paints the head. Its buttons are made anew only when they change. */
export function dashboardHeader(surface: Surface, { editor, done }: HeaderActions): (view: DashboardView) => void {
  // One element is kept for the life of the head. `paintPill` changes what is in it, so the sync
  // status stays current even when `paintActions` leaves the buttons alone.
  const pill = el('span', { class: 'db-sync' });
  let shown = '';

  function paintPill({ mcId, sync }: DashboardView): void {
    const { text, tone, title } = plainPill(sync, now());
    const element = chip(text, toneOf(tone), { dot: true, title, onClick: () => openSyncCenter(mcId) });
    element.setAttribute('aria-label', 'Sync status — open Sync');
    repaint(pill, element);
  }

  // Runs at every paint, but fills the actions only when `wanted` differs from `shown`. Going from
  // `view vessel` to `edit` replaces the buttons; a second paint with `view vessel` returns at
  // once, which keeps the focus and state of a button in use. Anything else that is to alter the
  // buttons must become part of `wanted`, or the old ones stay.
  function paintActions({ mcId, type }: DashboardView): void {
    const wanted = editor.isEditing ? 'edit' : `view ${type}`;
    if (wanted === shown) return;
    shown = wanted;
    if (editor.isEditing) {
      const reset = button('Reset to the default', { kind: 'quiet', onClick: editor.reset });
      fill(surface.actions, reset, button('Done', { kind: 'primary', onClick: done }));
    } else {
      const card = type === 'personal' && button('My card', { onClick: () => openCompanyCard(mcId) });
      const attributes = { class: 'tc-widget-edit' };
      const edit = !isViewOnlyEdition() && button('Edit widgets', { onClick: editor.start, attributes });
      // `fill` is given the same `pill` after each edit. It was painted during the edit too, so it
      // comes back with the latest status.
      fill(surface.actions, pill, card, edit);
    }
  }

  return (view) => {
    // Read at each paint and not once outside, because `isEditing` is a getter whose answer
    // changes as edits start and end.
    const { isEditing } = editor;
    surface.setTitle(view.d.label, null, isEditing ? HELP : 'Overview');
    surface.setHeader?.(
      isEditing
        ? { label: 'Editing the overview' }
        : { label: parentLine(view), chips: [...headerFacts(view).map((fact) => chip(fact)), dayChip()] },
    );
    // The pill is painted first, so it already has its content when `paintActions` puts it among
    // the buttons.
    paintPill(view);
    paintActions(view);
  };
}
