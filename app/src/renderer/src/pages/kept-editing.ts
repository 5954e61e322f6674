import { RecipeEditing } from './recipe-editing.ts'

/** Work with unsaved values outlives the page, which an alarm may make the operator leave. */
export class KeptEditing {
  readonly #byUser = new Map<string, Map<string, RecipeEditing>>()

  /** The type whose values the user left unsaved last. */
  unsavedType(user: string): string | undefined {
    return [...(this.#byUser.get(user)?.values() ?? [])].findLast(({ hasEdits }) => hasEdits)?.typeId
  }

  /** `name` is for the name box of new work. */
  open(user: string, typeId: string, name?: string): RecipeEditing {
    const own = this.#byUser.get(user) ?? new Map<string, RecipeEditing>()
    const known = own.get(typeId)
    const editing = known?.hasEdits ? known : new RecipeEditing(typeId, name)
    editing.forgetAnswers()
    own.delete(typeId)
    this.#byUser.set(user, own.set(typeId, editing))
    return editing
  }
}
