import { expect, it } from 'vitest'
import { page } from 'vitest/browser'

import {
  Form,
  FormControl,
  FormDescription,
  FormField,
  FormItem,
  FormLabel,
  FormMessage,
  Input,
  useForm,
} from '..'
import { renderUi } from '../testing'

function NameForm({ message = 'Name it' }: { message?: string }) {
  const form = useForm({ defaultValues: { name: '' } })
  return (
    <Form {...form}>
      <form onSubmit={form.handleSubmit(() => undefined)}>
        <FormField
          control={form.control}
          name="name"
          rules={{ validate: (name) => name.trim() !== '' || message }}
          render={({ field }) => (
            <FormItem>
              <FormLabel required>Name</FormLabel>
              <FormControl>
                <Input {...field} />
              </FormControl>
              <FormDescription>Shown in the list</FormDescription>
              <FormMessage>Any word will do</FormMessage>
            </FormItem>
          )}
        />
        <button>Save</button>
      </form>
    </Form>
  )
}

it('ties label, help and error to the control', async () => {
  await renderUi(<NameForm />)
  const input = page.getByRole('textbox', { name: 'Name' })
  await expect.element(input).toHaveAccessibleDescription('Shown in the list')
  await expect.element(input).toHaveAttribute('aria-invalid', 'false')
  await expect.element(page.getByText('Any word will do')).toBeVisible()

  await page.getByRole('button').click()
  await expect.element(input).toHaveAccessibleDescription('Shown in the list Name it')
  await expect.element(input).toHaveAttribute('aria-invalid', 'true')
  await expect.element(page.getByText('Any word will do')).not.toBeInTheDocument()

  await input.fill('Ada')
  await expect.element(page.getByText('Name it')).not.toBeInTheDocument()
})

it('says where a part is missing around it', async () => {
  await expect(renderUi(<FormLabel>Name</FormLabel>)).rejects.toThrow('within <FormField>')
})
