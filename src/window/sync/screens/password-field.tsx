import { Eye, EyeOff } from 'lucide-react'
import { IconButton, TextField, type TextFieldProps } from '#core/ui/index.ts'
import styles from './screens.module.css'

interface PasswordFieldProps extends Omit<TextFieldProps, 'type'> {
  isShown: boolean
  /** Left out, the field follows another one. */
  onShow?(isShown: boolean): void
}

export const PasswordField = ({ isShown, onShow, ...rest }: PasswordFieldProps) => (
  <div className={styles.password}>
    <TextField {...rest} type={isShown ? 'text' : 'password'} />
    {onShow && (
      <IconButton
        small
        icon={isShown ? EyeOff : Eye}
        label={isShown ? 'Hide password' : 'Show password'}
        // On the way from field to field nobody wants to stop here.
        tabIndex={-1}
        onClick={() => onShow(!isShown)}
      />
    )}
  </div>
)
