import type { RecipeType } from '@zelmora/project-schema'
import type { TrailParts } from '../audit/record-afterwards.ts'
import { DatabaseRecipes } from './database-recipes.ts'
import type { RecipeDatabases } from './recipe-table.ts'
import type { Recipes } from './station-recipes.ts'

/** Knows who keeps the recipes of a type: the station, or a project database. */
export class RecipeService {
  readonly #station: Recipes
  readonly #database: DatabaseRecipes

  constructor(station: Recipes, databases: () => RecipeDatabases | undefined, trail: TrailParts) {
    this.#station = station
    this.#database = new DatabaseRecipes(station, databases, trail)
  }

  configure(types: readonly RecipeType[]): void {
    this.#station.configure(types)
  }

  typesList(): RecipeType[] {
    return this.#station.typesList()
  }

  /** Fails for a type that the project does not have. */
  keeperOf(typeId: string): Recipes | DatabaseRecipes {
    return this.#station.type(typeId).store ? this.#database : this.#station
  }
}
