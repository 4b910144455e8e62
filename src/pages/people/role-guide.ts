/*
 * Opens a sheet that shows which role has which ability by default. The rows come from ABILITIES
 * and the columns from ROLES, so an addition to either appears here by itself.
 */
import './people.css';
import { button } from '#pages/kit/button';
import { sheetSurface } from '#pages/kit/surfaces';
import { type Column, table } from '#pages/kit/table';
import { muted, toned } from '#pages/kit/text';
import { ABILITIES, type AbilitySwitch, ROLES, type Role } from '#shared/abilities';
import { roleLabel } from './roles';

/**
 * Each ability lists its roles, so a cell only has to look for its own column's role there.
 */
function roleColumn(role: Role): Column<AbilitySwitch> {
  return { title: roleLabel(role), cell: ({ roles }) => (roles.includes(role) ? toned('ok', '✓') : muted('—')) };
}

export function openRoleGuide(): void {
  const sheet = sheetSurface({
    title: 'What each role can see and do',
    subtitle: 'The same for every company on Tolvik · a manager can switch single abilities on or off for one person',
    width: 720,
    height: 760,
    className: 'pp-guide',
  });
  const columns: Column<AbilitySwitch>[] = [{ title: 'Ability', cell: ({ label }) => label }, ...ROLES.map(roleColumn)];
  const done = button('Done', { kind: 'primary', onClick: sheet.close });
  // Makes the long table reachable by keyboard, so it can be scrolled without a mouse.
  sheet.root.tabIndex = 0;
  sheet.root.append(table({ label: 'Abilities by role', columns, rows: ABILITIES, dense: true }));
  sheet.footer.append(done);
  done.focus();
}
