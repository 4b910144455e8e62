/**
 * What the switches sheet sends. The service has defaults of its own, such as a vessel's captain editing the budget,
 * so where no switch is stored it is the person's abilities that show what the role gives, not our table.
 */
import { ABILITIES, roleDefaults } from '#shared/abilities';
import type { Member } from '../members';

type Switched = Pick<Member, 'role' | 'abilities' | 'switches'>;

export interface Working {
  /** The abilities that are shown as on. */
  on: Set<string>;
  wasReset: boolean;
}

interface SwitchChange {
  ability: string;
  /** Null takes the switch away. */
  allow: boolean | null;
}

function storedOf({ switches }: Switched): Map<string, boolean> {
  return new Map(switches.map(({ ability, allow }) => [ability, allow]));
}

/** The person as they would be without their switches. */
export function resetOf(member: Switched): Working {
  const stored = storedOf(member);
  const unswitched = member.abilities.filter((ability) => !stored.has(ability));
  const restored = roleDefaults(member.role).filter((ability) => stored.has(ability));
  return { on: new Set([...unswitched, ...restored]), wasReset: true };
}

/** Aboard, the service lets a captain edit the budget, so taking a switch away would not switch it off. */
function mayComeAnyway(role: string, ability: string): boolean {
  return role === 'captain' && ability === 'budget.edit';
}

export function switchChanges(member: Switched, { on, wasReset }: Working): SwitchChange[] {
  const stored = storedOf(member);
  const defaults = roleDefaults(member.role);
  return ABILITIES.flatMap(({ id: ability }): SwitchChange[] => {
    const allow = on.has(ability);
    if (!stored.has(ability)) return allow === member.abilities.includes(ability) ? [] : [{ ability, allow }];
    const isDefault = allow === defaults.includes(ability);
    // A switch that agrees with our table may be holding off one of the service's defaults: only a reset removes it.
    if (allow === stored.get(ability) && !(isDefault && wasReset)) return [];
    const needsSwitch = !isDefault || (!wasReset && mayComeAnyway(member.role, ability));
    return [{ ability, allow: needsSwitch ? allow : null }];
  });
}
