/** The company's VAT profile in one line, and the form in which a person corrects and confirms it. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { el, fill } from '#pages/kit/el';
import { muted } from '#pages/kit/text';
import { leaving } from '#pages/kit/unsaved';
import { profileForm } from './form';
import { profileLine } from './words';

/**
 * Returns the host at once and still empty; the first paint fills it when the bridge has answered.
 * Opening, closing and saving each go through paint, which asks for the profile anew and does not
 * keep an old answer.
 */
export function vatProfileCard(companyId: number, onSaved: () => unknown): HTMLElement {
  const host = el('div', { class: 'tax-profile' });
  let isOpen = false;

  async function paint(): Promise<void> {
    // A failed request becomes null and ends the paint, so what the card showed before stays.
    const answer = await bridge.vatProfileGet(companyId).catch(() => null);
    if (!answer) return;
    const { profile, derived, confirmed } = answer;
    const standing = confirmed
      ? chip(profile.updatedBy ? `Confirmed by ${profile.updatedBy}` : 'Confirmed', 'ok')
      : chip('Read from the records — not confirmed', 'warn');
    const toggle = button(isOpen ? 'Close' : confirmed ? 'Edit' : 'Review and confirm', {
      kind: isOpen || confirmed ? undefined : 'primary',
      onClick: () => leaving(host, () => show(!isOpen)),
    });
    // Must be read before the fill: the focused element goes with the old content, and the new
    // toggle then takes the focus for keyboard users.
    const hadFocus = host.contains(document.activeElement);
    fill(
      host,
      card(
        { title: 'VAT profile', chips: standing, actions: toggle },
        muted(profileLine(profile)),
        isOpen && profileForm(companyId, profile, derived, afterSave),
      ),
    );
    if (hadFocus) toggle.focus();
  }

  function show(open: boolean): Promise<void> {
    isOpen = open;
    return paint();
  }

  async function afterSave(): Promise<void> {
    // The card closes and is painted again first, then the page around it is told.
    await show(false);
    await onSaved();
  }

  void paint();
  return host;
}
