import type { Project } from './project.ts'

type ListName = {
  [Name in keyof Project]-?: NonNullable<Project[Name]> extends unknown[] ? Name : never
}[keyof Project]

export interface ProjectList {
  /** The folder that has a file for each item. A list without folder and file stands in project.json. */
  folder?: string
  /** The field that names an item in order.json. */
  key?: 'id' | 'name'
  /** A text field of each item that has a file of its own, and the ending of that file. */
  text?: { field: string; ending: string }
  /** The one file that holds all items. */
  file?: string
  /** A document may lack the list, which is not the same as an empty one. */
  optional?: true
  /**
   * Whether sessions without the permission "engineer" read the whole list, or a part that the engine picks. Absent
   * when they read nothing of it.
   */
  operators?: 'all' | 'part'
}

/** Every list of the project document, in the order in which their files are written. */
export const PROJECT_LISTS = {
  connections: { folder: 'connections', key: 'id', operators: 'part' },
  /** A file for each group of tags. */
  tags: { folder: 'tags', key: 'name', operators: 'all' },
  screens: { folder: 'screens', key: 'id', operators: 'part' },
  components: { folder: 'components', key: 'id', operators: 'all' },
  alarmClasses: { file: 'alarms/classes.json', operators: 'all' },
  roles: { file: 'security/roles.json', operators: 'all' },
  scripts: { folder: 'scripts', key: 'id', text: { field: 'code', ending: 'js' }, operators: 'part' },
  recipeTypes: { folder: 'recipes', key: 'id', operators: 'part' },
  reports: { folder: 'reports', key: 'id', operators: 'all' },
  databases: { folder: 'databases', key: 'id', optional: true, operators: 'part' },
  dbQueries: {
    folder: 'db-queries',
    key: 'id',
    text: { field: 'sql', ending: 'sql' },
    optional: true,
    operators: 'part',
  },
  dbLoggers: { folder: 'db-loggers', key: 'id', optional: true },
  variables: { operators: 'part' },
  assets: { operators: 'all' },
  tagFolders: { operators: 'all' },
  areas: { operators: 'all' },
  strings: { operators: 'all' },
  typeDefs: { operators: 'all' },
  typeInstances: { operators: 'all' },
  rules: { operators: 'all' },
} as const satisfies Record<ListName, ProjectList>

export const PROJECT_LIST_ENTRIES = Object.entries(PROJECT_LISTS) as [ListName, ProjectList][]
