import {
  Button,
  Combobox,
  Form,
  FormControl,
  FormDescription,
  FormField,
  FormItem,
  FormLabel,
  FormMessage,
  Input,
  toast,
  useForm,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const types = [
  { value: 'stdio', label: 'Program on this computer' },
  { value: 'http', label: 'Address on the network' },
]

function Examples() {
  const form = useForm({ defaultValues: { name: '', type: 'stdio' } })
  return (
    <Example title="Bound fields">
      <Form {...form}>
        <form
          className="grid w-80 gap-5"
          onSubmit={form.handleSubmit(({ name }) => void toast.success(`${name} added`))}
        >
          <FormField
            control={form.control}
            name="name"
            rules={{ validate: (name) => name.trim() !== '' || 'This field is required' }}
            render={({ field }) => (
              <FormItem>
                <FormLabel required>Name</FormLabel>
                <FormControl>
                  <Input {...field} />
                </FormControl>
                <FormDescription>Shown in the list of servers.</FormDescription>
                <FormMessage />
              </FormItem>
            )}
          />
          <FormField
            control={form.control}
            name="type"
            render={({ field: { value, onChange } }) => (
              <FormItem>
                <FormLabel>Kind</FormLabel>
                <FormControl>
                  <Combobox options={types} value={value} onChange={onChange} searchable={false} />
                </FormControl>
                <FormMessage />
              </FormItem>
            )}
          />
          <Button type="submit" variant="emphasis" className="justify-self-end" data-shot="error">
            Add server
          </Button>
        </form>
      </Form>
    </Example>
  )
}

export default { title: 'Forms', group: 'Fields', Examples } satisfies GallerySection
