/*
 * Keeps the theme button and the order button in step with state that is held elsewhere. Clicks
 * only change that state; the painting functions read it back and set icon, label and pressed
 * look.
 */
import { Moon, Sun } from 'lucide';
import { fill } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { getResolvedTheme, onThemeChange, toggleNightDay } from '#pages/kit/theme';
import { region } from '#pages/navigation/frame';
import { isEditing, setEditing } from '../sidebar/state';

/** Wires the buttons at the foot of the sidebar. */
export function initShellControls(): void {
  region('btn-theme').addEventListener('click', toggleNightDay);
  onThemeChange(paintThemeButton);
  paintThemeButton();

  // Nothing is painted here: the observer below does it once the body's class changes.
  region('btn-order').addEventListener('click', () => setEditing(!isEditing()));
  // Other controls end the editing too, and each of them changes the body's class.
  new MutationObserver(paintOrderButton).observe(document.body, { attributeFilter: ['class'] });
}

function paintThemeButton(): void {
  const control = region('btn-theme');
  const isDark = getResolvedTheme() === 'dark';
  // The label names the present theme first, then what a click does.
  const label = isDark ? 'Night — switch to Day' : 'Day — switch to Night';
  fill(control, icon(isDark ? Moon : Sun));
  control.setAttribute('aria-label', label);
  control.title = `${label} (Settings: Follow the Mac)`;
}

function paintOrderButton(): void {
  const control = region('btn-order');
  control.setAttribute('aria-pressed', String(isEditing()));
  // This changes the button's class, not the body's, so it does not set off the observer again.
  control.classList.toggle('on', isEditing());
}
