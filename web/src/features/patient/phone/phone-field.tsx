import type { ComponentProps } from 'react'
import { Input } from '@/core/ui'
import { CountryCodePicker } from './country-code-picker'
import { digitsOf, type PhoneValue } from './phone-number'

export interface PhoneFieldProps extends Omit<ComponentProps<typeof Input>, 'value' | 'onChange'> {
  value: PhoneValue
  onChange: (value: PhoneValue) => void
}

const MAX_DIGITS = 15

/** A dial-code picker beside the national number. Other props go to the number's input. */
export function PhoneField({ value, onChange, ...input }: PhoneFieldProps) {
  return (
    <div className="flex gap-2">
      <CountryCodePicker
        value={value.country}
        disabled={input.disabled}
        onChange={(country) => onChange({ ...value, country })}
      />
      <Input
        type="tel"
        autoComplete="off"
        value={value.digits}
        onChange={(event) =>
          onChange({ ...value, digits: digitsOf(event.target.value).slice(0, MAX_DIGITS) })
        }
        {...input}
      />
    </div>
  )
}
