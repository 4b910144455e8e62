/** The one place from which every kind of import starts. */

import { allAccess, can } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { grid } from '#pages/kit/layout';
import type { Surface } from '#pages/kit/surfaces';
import { eyebrow } from '#pages/kit/text';
import type { Dispose, MountContext } from '#pages/navigation/modules';
import { getSelectedManagedClient } from '#pages/navigation/selection';

interface ImportKind {
  /** The route's parameter `kind`. */
  id: string;
  title: string;
  text: string;
  /** Draws the kind's own screen. Without parameters in the route it chooses its company itself. */
  open(surface: Surface, context: MountContext): Dispose | undefined;
}

const kinds: ImportKind[] = [];

/** A kind of the same id takes the place of the earlier one. */
export function addImportKind(kind: ImportKind): void {
  const place = kinds.findIndex(({ id }) => id === kind.id);
  if (place < 0) kinds.push(kind);
  else kinds[place] = kind;
}

function startCard(title: string, text: string, action: HTMLElement): HTMLElement {
  return card({ footer: action }, eyebrow(title), el('p', {}, text));
}

/** In one company at least. Heads of department come here for their provisioning lists alone. */
function mayAddDocuments(): boolean {
  const access = allAccess();
  return access.length === 0 || access.some(({ managedClientId }) => can(managedClientId, 'docs.add'));
}

export function mountImport(surface: Surface, context: MountContext): Dispose | undefined {
  const wanted = kinds.find(({ id }) => id === context.params.kind);
  if (wanted) return wanted.open(surface, context);

  surface.setTitle('Import');
  const begin = (kind: ImportKind) => {
    const stop = kind.open(surface, { ...context, params: {} });
    if (stop) surface.onClose(stop);
  };
  fill(
    surface.root,
    grid(
      { min: 320 },
      kinds.map((kind) => startCard(kind.title, kind.text, button('Start…', { onClick: () => begin(kind) }))),
      mayAddDocuments() &&
        startCard(
          'Invoices and receipts',
          'An export from Dext or another platform: read on this Mac, matched to the ledger, nothing sent before you check it.',
          button('Open the import…', { onClick: () => bridge.importOpenWindow(getSelectedManagedClient()) }),
        ),
    ),
  );
  return undefined;
}
