// This import comes first, so that the style sheets after it can differ from the kit.
import '@zelmora/ui/styles.css'
import { clickByTouch, Toaster, TooltipProvider } from '@zelmora/ui'
import { connectWindowPort, type EngineClient, EngineContext, EngineGate } from '@zelmora/widgets'
import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { Boot } from './boot.tsx'
import { notify, showLastingNotice } from './notices.ts'
import { Shell } from './shell/shell.tsx'

/** Keeps the window connected to whichever engine runs. */
function App() {
  const [client, setClient] = useState<EngineClient | null>(null)
  useEffect(() => {
    let isShown = true
    const connect = async () => {
      const next = await connectWindowPort()
      if (isShown) setClient(next)
    }
    void connect()
    const ends = [
      window.zm?.onEngineRestarted(() => {
        notify('warn', 'Engine restarted', 'Reconnecting…')
        void connect()
      }),
    ]
    return () => {
      isShown = false
      for (const end of ends) end?.()
    }
  }, [])
  return (
    <EngineGate api={window.zm?.engine} connected={client !== null} appName="Zelmora Runtime">
      {client ? (
        <EngineContext value={client}>
          <TooltipProvider delayDuration={300}>
            <Shell client={client} />
            <Toaster />
          </TooltipProvider>
        </EngineContext>
      ) : (
        <Boot>Starting Zelmora Runtime…</Boot>
      )}
    </EngineGate>
  )
}

// Subscribes at once, since lasting notices are told as soon as the page has loaded.
window.zm?.onNotice(({ kind, title, desc }) => notify(kind, title, desc))
window.zm?.onLastingNotice(showLastingNotice)
clickByTouch()
createRoot(document.getElementById('root')!).render(<App />)
window.zm?.booted()
