import { Plus } from 'lucide-react'
import { useState } from 'react'
import { dashboardWidgets } from '#core/dashboard/index.ts'
import { Button } from '#core/ui/index.ts'
import { DashboardWidgetPicker, type WidgetPickerProps } from './widget-picker.tsx'

interface AddToDashboardButtonProps extends Omit<WidgetPickerProps, 'definitions' | 'onClose'> {
  /** Null while they are being loaded. */
  definitions: WidgetPickerProps['definitions'] | null
}

export function AddToDashboardButton({ definitions, entries, widgets }: AddToDashboardButtonProps) {
  const [isOpen, setOpen] = useState(false)
  const open = () => {
    dashboardWidgets.pickerOpened(widgets.length)
    setOpen(true)
  }
  return (
    <>
      <Button icon={Plus} disabled={!definitions} onClick={open}>
        Add to Dashboard
      </Button>
      {isOpen && definitions && (
        <DashboardWidgetPicker
          definitions={definitions}
          entries={entries}
          widgets={widgets}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}
