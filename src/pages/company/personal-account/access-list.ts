/*
 * Lists people through the same accessLines as the sheet that changes the kind, so role, ownership
 * and suspension read alike in both; this list also hands the initials to the avatar.
 */
import { avatar } from '#pages/kit/avatar';
import { list, listRow } from '#pages/kit/list';
import { muted } from '#pages/kit/text';
import type { PersonalAccessRow } from '#shared/personal-account';
import { accessLines } from '../kind/words';

/** Who can see a personal account. */
export function accessList(rows: readonly PersonalAccessRow[]): HTMLElement {
  if (rows.length === 0) return muted('Nobody else — only you.');
  return list(
    accessLines(rows).map(({ name, role, initials }) =>
      listRow({ start: avatar(name, { letters: initials }), title: name, end: muted(role) }),
    ),
  );
}
