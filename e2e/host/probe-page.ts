/** A page with just enough on it to try the host. */
document.body.innerHTML = `
  <app-menu></app-menu>
  <div id="zone" style="height: 120px">Drop here</div>
  <input id="picker" type="file" multiple>
  <input id="field">
  <output></output>`;

function showPaths(files: FileList | null | undefined): void {
  document.querySelector('output')?.replaceChildren([...(files ?? [])].map(quendrill.getPathForFile).join(' '));
}

const zone = document.querySelector<HTMLElement>('#zone');
zone?.addEventListener('dragover', (event) => event.preventDefault());
zone?.addEventListener('drop', (event) => showPaths(event.dataTransfer?.files));
const picker = document.querySelector<HTMLInputElement>('#picker');
picker?.addEventListener('change', () => showPaths(picker.files));
