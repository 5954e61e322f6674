import type { CSSProperties } from 'react'

/** Style declarations as React's `style` takes them, custom properties included. Plain numbers are pixels. */
export type Css = CSSProperties & { [variable: `--${string}`]: string | number | undefined }
