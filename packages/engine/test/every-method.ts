import type { MethodName } from '@zelmora/plugin-api'
import type { Permission } from '@zelmora/project-schema'

export interface MethodCall {
  /** The permission that a session needs to call the method. Absent for a method that is open to every session. */
  needs?: Permission
  /** Parameters with which the call would change the small plant, if nothing prevented it. */
  params?: Record<string, unknown>
}

/** Who may call which method, written down a second time: the engine's own table must agree. */
export const everyMethod = (packageBytes: Uint8Array): Record<MethodName, MethodCall> => {
  const data = Buffer.from(packageBytes).toString('base64')
  const recipe = { typeId: 'mix', name: 'Paint' }
  const alarm = { key: 'Level:HI' }
  const level = { name: 'Level', value: 12 }
  const mixer = { name: 'Mixer', value: true }
  return {
    'session.info': {},
    'session.ping': {},
    'session.taken': { params: { at: 0 } },
    'auth.login': { params: { username: 'nobody', password: 'wrong' } },
    'auth.loginWithPin': { params: { username: 'nobody', pin: '0000' } },
    'auth.logout': {},
    'users.list': { needs: 'user.admin' },
    'users.roles': { needs: 'view' },

    'engine.info': {},
    'syslog.list': { needs: 'view' },
    'station.selfTest': {},
    'station.identity': { needs: 'engineer' },

    'project.get': { needs: 'view' },
    'project.info': {},
    'site.info': { needs: 'view' },
    'site.reload': { needs: 'engineer' },
    'project.inspect': { needs: 'engineer', params: { data } },
    'project.deploy': { needs: 'engineer', params: { data } },
    'project.deployments': { needs: 'engineer' },
    'project.inspectRollback': { needs: 'engineer', params: { file: 'none.zmproj' } },
    'project.rollback': { needs: 'engineer', params: { file: 'none.zmproj' } },
    'project.loadDirect': { needs: 'engineer', params: { project: { id: 'other', name: 'Other' } } },

    'tags.list': { needs: 'view' },
    'tags.subscribe': { needs: 'view', params: { names: ['Level'] } },
    'tags.unsubscribe': { needs: 'view', params: { names: ['Level'] } },
    'tags.read': { needs: 'view', params: { names: ['Level'] } },
    'tags.write': { needs: 'view', params: level },
    'confirm.request': { needs: 'view', params: level },
    'tags.hold': { needs: 'view', params: mixer },
    'tags.pulse': { needs: 'view', params: { ...mixer, ms: 60_000 } },
    'tags.release': { params: mixer },
    'tags.releaseAll': {},
    'tags.holds': {},

    'alarms.active': { needs: 'view' },
    'alarms.ack': { needs: 'ack', params: { all: true } },
    'alarms.shelve': { needs: 'shelve', params: { ...alarm, minutes: 5, reason: 'Test' } },
    'alarms.unshelve': { needs: 'shelve', params: alarm },
    'alarms.setOutOfService': { needs: 'engineer', params: { ...alarm, oos: true } },
    'alarms.history': { needs: 'view' },
    'alarms.kpis': { needs: 'view' },
    'alarms.notifyTest': { needs: 'engineer', params: { classId: 'process' } },
    'hist.query': { needs: 'view', params: { tags: ['Level'], from: 0, to: 1 } },
    'audit.query': { needs: 'audit.view' },
    'audit.verify': { needs: 'audit.view' },

    'recipes.types': { needs: 'view' },
    'recipes.list': { needs: 'view', params: recipe },
    'recipes.versions': { needs: 'view', params: recipe },
    'recipes.save': { needs: 'recipe.edit', params: { ...recipe, values: { level: 1, speed: 2 } } },
    'recipes.teachIn': { needs: 'recipe.edit', params: recipe },
    'recipes.duplicate': { needs: 'recipe.edit', params: { ...recipe, newName: 'Copy' } },
    'recipes.rename': { needs: 'recipe.edit', params: { ...recipe, newName: 'Varnish' } },
    'recipes.compare': { needs: 'view', params: recipe },
    'recipes.delete': { needs: 'recipe.edit', params: recipe },
    'recipes.load': { needs: 'recipe.load', params: { ...recipe, readbackDelayMs: 0 } },
    'recipes.exportCsv': { needs: 'view', params: recipe },
    'recipes.importCsv': { needs: 'recipe.edit', params: { ...recipe, csv: 'name,level,speed\nGlue,1,2\n' } },
    'reports.list': { needs: 'view' },
    'reports.run': { needs: 'report.run', params: { reportId: 'shift' } },

    'connections.status': { needs: 'view' },
    'connections.test': { needs: 'engineer' },
    'connections.browse': { needs: 'engineer', params: { connectionId: 'plc', nodeId: '' } },
    'connections.restart': { needs: 'engineer', params: { connectionId: 'plc' } },
    'connections.problems': { needs: 'engineer' },
    'secrets.status': { needs: 'engineer' },
    'secrets.set': { needs: 'engineer', params: { ref: 'plc', value: 'secret' } },
    'databases.status': { needs: 'engineer' },
    'databases.test': { needs: 'engineer', params: { databaseId: 'erp' } },
    'databases.restart': { needs: 'engineer', params: { databaseId: 'erp' } },
    'databases.discardQueue': { needs: 'engineer', params: { loggerId: 'batches' } },
    'databases.runQuery': { needs: 'engineer', params: { queryId: 'orders' } },
    'db.tableRows': { needs: 'view', params: { screenId: 'main', elementId: 'start' } },

    'scripts.run': { needs: 'operate', params: { scriptId: 'start' } },
    'scripts.test': { needs: 'engineer', params: { code: 'tags.write("Level", 1)' } },
    'scripts.stats': { needs: 'view' },
    'ui.snapshot': { needs: 'view' },
    'ui.list': { needs: 'engineer' },
    'ui.reset': { needs: 'engineer' },
  }
}
