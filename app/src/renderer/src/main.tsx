import type { EngineHealth } from '@zelmora/plugin-api'
import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import '../../shared/host-api.ts'

/** Shows the engine's state, until there are screens to show. */
function EngineState() {
  const [health, setHealth] = useState<EngineHealth>()
  useEffect(() => {
    const update = () => window.zm?.engine.status().then(setHealth)
    window.zm?.booted()
    update()
    const timer = setInterval(update, 500)
    return () => clearInterval(timer)
  }, [])
  return (
    <main>
      <h1>Zelmora Runtime</h1>
      <p>Engine: {health?.state ?? 'unknown'}</p>
    </main>
  )
}

createRoot(document.getElementById('root')!).render(<EngineState />)
