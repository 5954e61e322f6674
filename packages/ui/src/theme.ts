import { useEffect, useState, useSyncExternalStore } from 'react'

export type Theme = 'light' | 'dark'
type ThemePreference = Theme | 'system'

const STORAGE_KEY = 'zm-theme'

/** The window's theme, which it keeps over restarts. */
export function useTheme(initial: ThemePreference = 'light') {
  const [pref, setPref] = useState(() => (localStorage.getItem(STORAGE_KEY) ?? initial) as ThemePreference)
  const system = useSyncExternalStore(followSystem, systemTheme)
  const theme = pref === 'system' ? system : pref
  useEffect(() => {
    document.documentElement.dataset.theme = theme
    localStorage.setItem(STORAGE_KEY, pref)
  }, [theme, pref])
  return { theme, pref, setPref }
}

function lightScheme(): MediaQueryList {
  return matchMedia('(prefers-color-scheme: light)')
}

function systemTheme(): Theme {
  return lightScheme().matches ? 'light' : 'dark'
}

function followSystem(changed: () => void): () => void {
  const scheme = lightScheme()
  scheme.addEventListener('change', changed)
  return () => scheme.removeEventListener('change', changed)
}
