import { launchBrowser } from '@zelmora/ui/test-support/installed-browser'
import { servePage } from '@zelmora/ui/test-support/page-server'

/** Opens a page of `pages/`, and tells what it uses. */
export async function openMeasuredPage(file: string) {
  const server = await servePage(new URL(`../../../benchmarks/pages/${file}`, import.meta.url))
  const browser = await launchBrowser()
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
  page.on('pageerror', (error) => {
    throw error
  })
  await page.goto(server.url)
  const tools = await page.context().newCDPSession(page)
  await tools.send('Performance.enable', { timeDomain: 'threadTicks' })
  return {
    page,
    tools,
    /** "TaskDuration" is the work of the main thread; time in which other programs ran does not count. */
    async metric(name: string): Promise<number> {
      const { metrics } = await tools.send('Performance.getMetrics')
      return metrics.find((metric) => metric.name === name)!.value
    },
    async close(): Promise<void> {
      await browser.close()
      await server.close()
    },
  }
}
