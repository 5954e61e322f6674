import * as z from 'zod'
import { RecipeType, ReportDef, Script } from './automation.ts'
import { Connection } from './connections.ts'
import { DATABASES_MAX, Database, DB_LOGGERS_MAX, DB_QUERIES_MAX, DbLogger, DbQuery } from './databases.ts'
import { Component } from './elements.ts'
import { Role } from './roles.ts'
import { Screen } from './screens.ts'
import {
  ConsoleSettings,
  DisplaySettings,
  LoginSettings,
  PaletteRef,
  RuntimeSettings,
  SeedUser,
  WritePolicy,
} from './station-settings.ts'
import { Asset, StyleTokens } from './styles-and-assets.ts'
import { AlarmClass, Tag } from './tags.ts'
import { TypeDef, TypeInstance } from './type-definitions.ts'
import { id, limitedText, stringId, Variable, wholeNumber } from './vocabulary.ts'

export const ProjectSettings = z.object({
  /** The screen that opens first. */
  startScreen: id.optional(),
  theme: z.enum(['light', 'dark']).default('dark'),
  palette: PaletteRef.optional(),
  writePolicy: WritePolicy.optional(),
  /** The active language. */
  locale: z.string().default('en'),
  /** The first one stands in for missing translations; empty: `locale` alone. */
  languages: z.array(limitedText(1, 16)).default([]),
  historianSync: z.enum(['NORMAL', 'FULL']).default('NORMAL'),
  /** A user is signed out after that long without activity. */
  sessionTimeoutMin: wholeNumber.min(1).max(1440).default(30),
  /** The role without a signed-in user; absent or "none": a sign-in is needed to see anything. */
  anonymousRole: id.optional(),
  gridSize: wholeNumber.min(1).max(200).default(8),
  snapToGrid: z.boolean().default(false),
  display: DisplaySettings.optional(),
  login: LoginSettings.optional(),
  console: ConsoleSettings.optional(),
  runtime: RuntimeSettings.optional(),
  /** A project without a layout screen gets a generated classic frame around its screens. */
  legacyFrame: z.boolean().optional(),
  seedUsers: z.array(SeedUser).optional(),
  /** Alarm states outlive a restart of the station unless `persistState` is false. */
  alarms: z.object({ persistState: z.boolean().default(true) }).optional(),
})
export type ProjectSettings = z.infer<typeof ProjectSettings>

/** A text of the project in its languages, referred to as "string:<id>". */
export const StringEntry = z.object({
  id: stringId,
  /** From language code to text. */
  values: z.record(z.string(), z.string()).default({}),
  description: z.string().optional(),
})
export type StringEntry = z.infer<typeof StringEntry>

/** A plant rule, kept for the editor. */
export const ProjectRule = z.object({
  id,
  name: limitedText(1, 120),
  body: limitedText(1, 8000),
  apply: z.enum(['always', 'manual']).default('always'),
  enabled: z.boolean().default(true),
  globs: z.array(limitedText(1, 120)).optional(),
})
export type ProjectRule = z.infer<typeof ProjectRule>

/**
 * Tags are by far the most numerous records: a reader compiled for them, on first use, makes reading a large document a
 * third faster. Where code must not be made at run time, `jitless` is set.
 */
const compiledTag = z.lazy(() => (z.config().jitless ? Tag : z.compile(Tag)))

const groupNames = z.array(limitedText(1, 64)).optional()

/** The project document that the editor saves. */
export const Project = z.object({
  schemaVersion: z.string(),
  id,
  name: z.string().min(1),
  description: z.string().optional(),
  createdWith: z.string().default('Zelmora Studio 1.0.0'),
  /** The lowest contract version of the runtime that the project needs. */
  minRuntime: z.string().default('1.0.0'),
  version: limitedText(0, 64).optional(),
  modified: z.string().optional(),
  settings: ProjectSettings.prefault({}),
  connections: z.array(Connection).default([]),
  tags: z.array(compiledTag).default([]),
  alarmClasses: z.array(AlarmClass).default([]),
  screens: z.array(Screen).default([]),
  components: z.array(Component).default([]),
  variables: z.array(Variable).default([]),
  styles: StyleTokens.prefault({}),
  roles: z.array(Role).default([]),
  scripts: z.array(Script).default([]),
  recipeTypes: z.array(RecipeType).default([]),
  reports: z.array(ReportDef).default([]),
  assets: z.array(Asset).optional(),
  /** Tag folders and plant areas that were named before anything used them. */
  tagFolders: groupNames,
  areas: groupNames,
  strings: z.array(StringEntry).optional(),
  typeDefs: z.array(TypeDef).optional(),
  typeInstances: z.array(TypeInstance).optional(),
  rules: z.array(ProjectRule).optional(),
  databases: z.array(Database).max(DATABASES_MAX).optional(),
  dbQueries: z.array(DbQuery).max(DB_QUERIES_MAX).optional(),
  dbLoggers: z.array(DbLogger).max(DB_LOGGERS_MAX).optional(),
})
export type Project = z.infer<typeof Project>
