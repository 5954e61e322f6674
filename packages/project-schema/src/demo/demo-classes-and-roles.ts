/*
 * Supplies the alarm classes and roles of the demo project as constant data. The classes run from
 * priority 1, critical, to 6, info. The roles widen step by step from viewer to engineer, each
 * holding the permissions of the one before, and the built-in admin role closes the list.
 */
import { BUILTIN_ADMIN_ROLE, type Role } from '../records/roles.ts'
import type { AlarmClass } from '../records/tags.ts'

/**
 * The four classes of kind alarm require an acknowledgement; warning and info do not. Low and info
 * share a shape and differ in colour.
 */
export const DEFAULT_ALARM_CLASSES: AlarmClass[] = [
  {
    id: 'critical',
    name: 'Critical',
    kind: 'alarm',
    priority: 1,
    color: '#E5484D',
    shape: 'diamond',
    requireAck: true,
  },
  {
    id: 'high',
    name: 'High',
    kind: 'alarm',
    priority: 2,
    color: '#F76B15',
    shape: 'triangle',
    requireAck: true,
  },
  {
    id: 'medium',
    name: 'Medium',
    kind: 'alarm',
    priority: 3,
    color: '#FFC53D',
    shape: 'square',
    requireAck: true,
  },
  { id: 'low', name: 'Low', kind: 'alarm', priority: 4, color: '#8E4EC6', shape: 'circle', requireAck: true },
  {
    id: 'warning',
    name: 'Warning',
    kind: 'warning',
    priority: 5,
    color: '#E2A336',
    shape: 'hexagon',
    requireAck: false,
  },
  {
    id: 'info',
    name: 'Info',
    kind: 'info',
    priority: 6,
    color: '#0090FF',
    shape: 'circle',
    requireAck: false,
  },
]

const operator: Role['permissions'] = ['view', 'operate', 'ack', 'setpoint', 'recipe.load']
/**
 * Repeats the operator's entries instead of spreading them, so a permission added to operator must
 * be added here too. The engineer's list is spread from this one and follows by itself.
 */
const supervisor: Role['permissions'] = [
  'view',
  'operate',
  'ack',
  'shelve',
  'setpoint',
  'recipe.load',
  'recipe.edit',
  'report.run',
  'audit.view',
]

export const DEFAULT_ROLES: Role[] = [
  { id: 'viewer', name: 'Viewer', permissions: ['view'], areas: ['*'] },
  { id: 'operator', name: 'Operator', permissions: operator, areas: ['*'] },
  { id: 'supervisor', name: 'Supervisor', permissions: supervisor, areas: ['*'] },
  { id: 'engineer', name: 'Engineer', permissions: [...supervisor, 'engineer'], areas: ['*'] },
  BUILTIN_ADMIN_ROLE,
]
