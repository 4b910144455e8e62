/** A page with just enough on it to try the host. */
import { acceptDrops } from '#pages/kit/drop-zone';

document.body.innerHTML = `
  <app-menu></app-menu>
  <div id="zone" style="height: 120px">Drop here</div>
  <input id="picker" type="file" multiple>
  <input id="field">
  <output></output>`;

function showPaths(files: Iterable<File> | null): void {
  // The output is replaced, not added to, so it shows the latest drop or choice only. No files at
  // all leave it empty.
  document.querySelector('output')?.replaceChildren([...(files ?? [])].map(quendrill.getPathForFile).join(' '));
}

const zone = document.querySelector<HTMLElement>('#zone');
if (zone) acceptDrops(zone, showPaths);
const picker = document.querySelector<HTMLInputElement>('#picker');
// The picker goes through the same function as the drop, so both ways of giving files are read
// from one place.
picker?.addEventListener('change', () => showPaths(picker.files));
