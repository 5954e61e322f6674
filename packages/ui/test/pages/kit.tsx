import '@zelmora/ui/styles.css'
import {
  Button,
  type ButtonProps,
  clickByTouch,
  confirmDialog,
  Dialog,
  EmptyState,
  Field,
  IconButton,
  Input,
  NumberInput,
  Segmented,
  Select,
  StatusItem,
  Toaster,
  TooltipProvider,
  toast,
  useTheme,
  ZelmoraLogo,
} from '@zelmora/ui'
import Download from 'lucide-react/icons/download'
import Inbox from 'lucide-react/icons/inbox'
import { type ReactNode, useState } from 'react'
import { createRoot } from 'react-dom/client'

/** Every control of the kit, to be looked at and played with. */
function Kit() {
  const { theme, setPref } = useTheme('dark')
  const [range, setRange] = useState<'10' | '60' | '480'>('60')
  const [security, setSecurity] = useState('sign')
  const [level, setLevel] = useState<number | undefined>(62)
  const [open, setOpen] = useState(false)
  const [answer, setAnswer] = useState('')
  return (
    <TooltipProvider delayDuration={300}>
      <main style={{ display: 'grid', gap: 20, padding: 24, width: 560 }}>
        <Row>
          <ZelmoraLogo size={36} />
          <ZelmoraLogo />
          <Segmented
            aria-label="Theme"
            value={theme}
            onChange={setPref}
            options={[
              { value: 'dark', label: 'Dark' },
              { value: 'light', label: 'Light' },
            ]}
          />
          <StatusItem tone="success" active>
            Connected
          </StatusItem>
          <span className="zm-spin" />
        </Row>
        {[false, true].map((disabled) => (
          <Row key={String(disabled)}>
            {(['primary', 'secondary', 'ghost', 'danger', 'link'] as const).map((variant) => (
              <Button key={variant} variant={variant} disabled={disabled}>
                {variant}
              </Button>
            ))}
          </Row>
        ))}
        <Row>
          {(['xs', 'sm', 'md', 'lg', 'xl'] satisfies ButtonProps['size'][]).map((size) => (
            <Button key={size} size={size}>
              Size {size}
            </Button>
          ))}
          <IconButton label="Export as CSV" shortcut="Ctrl E">
            <Download size={16} />
          </IconButton>
        </Row>
        <Row>
          <Segmented
            aria-label="Range"
            value={range}
            onChange={setRange}
            options={[
              { value: '10', label: '10 min' },
              { value: '60', label: '1 h' },
              { value: '480', label: '8 h' },
            ]}
          />
        </Row>
        <div style={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 16 }}>
          <Field label="Station name" hint="Shown in the header">
            <Input defaultValue="Northfield" />
          </Field>
          <Field label="Port" error="Port must be 1 to 65535">
            <Input defaultValue="70000" invalid />
          </Field>
          <Field label="Start level">
            <NumberInput
              aria-label="Start level"
              value={level}
              onChange={setLevel}
              onClear={() => setLevel(undefined)}
              prefix="H"
              suffix="%"
              min={0}
              max={90}
            />
          </Field>
          <Field label="Security">
            <Select
              value={security}
              onChange={setSecurity}
              options={[
                { value: 'none', label: 'None' },
                { value: 'sign', label: 'Sign and encrypt' },
              ]}
            />
          </Field>
        </div>
        <Row>
          <Button onClick={() => setOpen(true)}>Open dialog</Button>
          <Button
            onClick={async () =>
              setAnswer(
                await confirmDialog({
                  title: 'Delete "Storm"?',
                  message: 'Its versions go with it.',
                  confirmLabel: 'Delete',
                  danger: true,
                }),
              )
            }
          >
            Ask
          </Button>
          <Button
            onClick={() => {
              toast('ok', 'Recipe loaded', 'Storm, version 4')
              toast('err', 'Write failed', 'P-101 speed: the controller did not answer')
              toast('warn', 'Not permitted', 'Log in to change setpoints.', {
                action: { label: 'Log in', onClick: () => setAnswer('log in') },
              })
            }}
          >
            Show toasts
          </Button>
          <output>{answer}</output>
        </Row>
        <EmptyState icon={<Inbox size={20} />} title="No recipes yet" action={<Button>New recipe</Button>}>
          A recipe keeps the setpoints of one product.
        </EmptyState>
        <Dialog
          open={open}
          onOpenChange={setOpen}
          title="Station"
          description="Changes apply at once."
          footer={
            <>
              <Button variant="ghost" size="lg">
                Cancel
              </Button>
              <Button variant="danger" size="lg">
                Reset
              </Button>
              <Button variant="primary" size="lg">
                Save
              </Button>
            </>
          }
        >
          <Field label="Dose">
            <NumberInput aria-label="Dose" value={level} onChange={setLevel} />
          </Field>
          <Field label="Reason">
            <Input autoFocus />
          </Field>
          <Field label="Mode">
            <Select
              value={security}
              onChange={setSecurity}
              options={[
                { value: 'none', label: 'Off' },
                { value: 'sign', label: 'On' },
              ]}
            />
          </Field>
        </Dialog>
      </main>
      <Toaster />
    </TooltipProvider>
  )
}

function Row({ children }: { children: ReactNode }) {
  return <div style={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 12 }}>{children}</div>
}

clickByTouch()
createRoot(document.getElementById('root')!).render(<Kit />)
