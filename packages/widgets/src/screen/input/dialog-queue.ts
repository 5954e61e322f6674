import { type Cancel, type WindowClock, windowClock } from '../../engine/window-clock.ts'

/** The one open dialog of a kind on a screen. */
interface OpenDialog<Request> {
  request: Request
  /** Counts the dialogs: what an operator has entered belongs to one of them. */
  number: number
  /** False while a press may still land that was meant for what stood there before. */
  isSettled: boolean
  /** Whoever types may still be typing for the dialog that stood there. */
  isReplacement: boolean
}

/** Longer than the second tap of a double tap takes, and than a finger that is already on its way. */
const SETTLING_MS = 500

/** A newer request takes the place of an open dialog, whose asker then gets no answer. */
export class DialogQueue<Request extends object, Answer> {
  #open: OpenDialog<Request> | undefined
  #resolve: (answer: Answer | undefined) => void = () => {}
  #cancelSettling: Cancel = () => {}
  #count = 0
  readonly #clock: Pick<WindowClock, 'after'>
  readonly #subscribers = new Set<() => void>()

  constructor(clock: Pick<WindowClock, 'after'> = windowClock) {
    this.#clock = clock
  }

  readonly shown = (): OpenDialog<Request> | undefined => this.#open

  /** Nothing when the operator cancels. `rest` completes the request while its dialog is open. */
  ask(request: Request, rest?: Promise<Partial<Request>>): Promise<Answer | undefined> {
    const isReplacement = this.#open !== undefined
    this.answer()
    this.#count += 1
    const number = this.#count
    this.#set({ request, number, isSettled: false, isReplacement })
    this.#cancelSettling = this.#clock.after(SETTLING_MS, () => this.#change({ isSettled: true }))
    rest?.then((changes) => {
      if (this.#open?.number === number) this.#change({ request: { ...this.#open.request, ...changes } })
    })
    return new Promise((resolve) => {
      this.#resolve = resolve
    })
  }

  /** Closes the dialog; without an answer it is cancelled. */
  answer(answer?: Answer): void {
    if (!this.#open) return
    this.#cancelSettling()
    this.#set(undefined)
    this.#resolve(answer)
  }

  /** Once nothing is asked. */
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

  #change(changes: Partial<OpenDialog<Request>>): void {
    if (this.#open) this.#set({ ...this.#open, ...changes })
  }

  #set(open: OpenDialog<Request> | undefined): void {
    this.#open = open
    for (const changed of [...this.#subscribers]) changed()
  }
}
