/** The one open dialog of a kind on a screen. */
interface OpenDialog<Request> {
  request: Request
  /** The number of the dialog. Whatever an operator has entered belongs to one of them. */
  number: number
  /** Whether the dialog has taken the place of another one, for which somebody may still be typing. */
  isReplacement: boolean
}

/** Shows one dialog at a time. A newer request takes the place of the open dialog, whose caller then gets no answer. */
export class SingleDialog<Request extends object, Answer> {
  #open: OpenDialog<Request> | undefined
  #resolve: (answer: Answer | undefined) => void = () => {}
  #count = 0
  readonly #subscribers = new Set<() => void>()

  readonly shown = (): OpenDialog<Request> | undefined => this.#open

  /**
   * Opens a dialog; answers `undefined` when the operator cancels. `rest` completes the request while its dialog is
   * open.
   */
  ask(request: Request, rest?: Promise<Partial<Request>>): Promise<Answer | undefined> {
    const isReplacement = this.#open !== undefined
    this.answer()
    this.#count += 1
    const number = this.#count
    this.#set({ request, number, isReplacement })
    rest?.then((changes) => {
      if (this.#open?.number !== number) return
      this.#set({ ...this.#open, request: { ...this.#open.request, ...changes } })
    })
    return new Promise((resolve) => {
      this.#resolve = resolve
    })
  }

  /** Closes the dialog; without an answer it is cancelled. */
  answer(answer?: Answer): void {
    if (!this.#open) return
    this.#set(undefined)
    this.#resolve(answer)
  }

  /** Completes once no dialog is open. */
  async closed(): Promise<void> {
    while (this.#open) {
      await new Promise<void>((resolve) => {
        const end = this.subscribe(() => {
          end()
          resolve()
        })
      })
    }
  }

  readonly subscribe = (changed: () => void): (() => void) => {
    this.#subscribers.add(changed)
    return () => {
      this.#subscribers.delete(changed)
    }
  }

  #set(open: OpenDialog<Request> | undefined): void {
    this.#open = open
    for (const changed of [...this.#subscribers]) changed()
  }
}
