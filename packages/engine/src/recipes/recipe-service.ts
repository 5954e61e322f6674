import type { CompareResult, RecipeLoadResult, RecipeRecord } from '@zelmora/plugin-api'
import type { RecipeType } from '@zelmora/project-schema'
import type { AuditLog } from '../audit/audit-log.ts'
import { DatabaseRecipes, type RecipeDatabases } from './database-recipes.ts'
import type { RecipeIo, RecipeLoadContext } from './recipe-values.ts'
import type { Recipes } from './station-recipes.ts'

/** Recipes wherever their type keeps them: at the station, or in a project database. */
export class RecipeService {
  readonly #station: Recipes
  readonly #database: DatabaseRecipes

  constructor(station: Recipes, databases: () => RecipeDatabases | undefined, audit: AuditLog) {
    this.#station = station
    this.#database = new DatabaseRecipes(station, databases, audit)
  }

  configure(types: readonly RecipeType[]): void {
    this.#station.configure(types)
  }

  typesList(): RecipeType[] {
    return this.#station.typesList()
  }

  type(typeId: string): RecipeType {
    return this.#station.type(typeId)
  }

  async list(typeId: string): Promise<RecipeRecord[]> {
    return this.#keeperOf(typeId).list(typeId)
  }

  async get(typeId: string, name: string): Promise<RecipeRecord | undefined> {
    return this.#keeperOf(typeId).get(typeId, name)
  }

  async versions(typeId: string, name: string): Promise<RecipeRecord[]> {
    return this.#keeperOf(typeId).versions(typeId, name)
  }

  async save(
    typeId: string,
    name: string,
    values: Readonly<Record<string, unknown>>,
    user: string,
  ): Promise<RecipeRecord> {
    return this.#keeperOf(typeId).save(typeId, name, values, user)
  }

  async teachIn(
    typeId: string,
    name: string,
    user: string,
    io: Pick<RecipeIo, 'read'>,
  ): Promise<RecipeRecord | undefined> {
    return this.#keeperOf(typeId).teachIn(typeId, name, user, io)
  }

  async duplicate(typeId: string, name: string, newName: string, user: string): Promise<RecipeRecord> {
    return this.#keeperOf(typeId).duplicate(typeId, name, newName, user)
  }

  async rename(
    typeId: string,
    name: string,
    newName: string,
    user: string,
  ): Promise<RecipeRecord | undefined> {
    return this.#keeperOf(typeId).rename(typeId, name, newName, user)
  }

  async delete(typeId: string, name: string, user: string): Promise<void> {
    return this.#keeperOf(typeId).delete(typeId, name, user)
  }

  async compare(typeId: string, name: string, io: Pick<RecipeIo, 'read'>): Promise<CompareResult> {
    return this.#keeperOf(typeId).compare(typeId, name, io)
  }

  async load(
    typeId: string,
    name: string,
    user: string,
    io: RecipeIo,
    readbackDelayMs?: number,
    context?: RecipeLoadContext,
  ): Promise<RecipeLoadResult> {
    return this.#keeperOf(typeId).load(typeId, name, user, io, readbackDelayMs, context)
  }

  async exportCsv(typeId: string): Promise<string> {
    return this.#keeperOf(typeId).exportCsv(typeId)
  }

  async importCsv(typeId: string, csv: string, user: string): Promise<number> {
    return this.#keeperOf(typeId).importCsv(typeId, csv, user)
  }

  #keeperOf(typeId: string): Recipes | DatabaseRecipes {
    return this.#station.type(typeId).store ? this.#database : this.#station
  }
}
