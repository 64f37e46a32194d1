import { Button, TextInput } from '@mantine/core';
import { type FormEvent, type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { readAddress } from './address.ts';
import { submitLogin, takeCertificate } from './login.ts';
import type { ServerEntry, Servers } from './servers.ts';
import type { StoredServer } from './settings.ts';

interface FormProps {
  readonly className: string;
  readonly onSubmit: () => void;
  readonly onCancel: () => void;
  readonly children: ReactNode;
}

/** A form that Enter confirms and Escape leaves. */
function Form({ className, onSubmit, onCancel, children }: FormProps) {
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit();
  };
  const leave = (event: KeyboardEvent) => event.key === 'Escape' && onCancel();
  return (
    <form className={className} autoComplete="off" onSubmit={submit} onKeyDown={leave}>
      {children}
    </form>
  );
}

/** Adds a server, or changes one. */
export function ServerForm({ servers, server }: { servers: Servers; server: Partial<StoredServer> }) {
  const [fields, setFields] = useState(server);
  const input = (field: 'id' | 'text' | 'username' | 'label', placeholder: string) => (
    <TextInput
      label={placeholder}
      placeholder={placeholder}
      autoFocus={field === 'id'}
      value={fields[field] ?? ''}
      onChange={({ currentTarget: { value } }) => setFields((typed) => ({ ...typed, [field]: value }))}
    />
  );
  const confirm = () => {
    const typed = fields.id?.trim();
    if (!typed) return servers.showDashboardMessage('Adresa servera je povinná');
    const { address: id, host } = readAddress(typed);
    setFields({ ...fields, id });
    if (!host) return servers.showDashboardMessage('Adresa servera nie je v správnom formáte');
    servers.confirmServerForm({ ...fields, id, text: fields.text?.trim() || host });
  };
  return (
    <Form className="server-form" onSubmit={confirm} onCancel={() => servers.closeServerForm()}>
      {input('id', 'Adresa servera')}
      {input('text', 'Meno servera')}
      {input('username', 'Meno užívateľa')}
      {input('label', 'Názov')}
      <div className="buttons">
        <Button variant="default" onClick={() => servers.closeServerForm()}>
          Zrušiť
        </Button>
        <Button type="submit">Potvrdiť</Button>
      </div>
    </Form>
  );
}

const day = new Intl.DateTimeFormat('sk', { dateStyle: 'long', timeStyle: 'short' });

/** Asks in the tile of a server whether its new certificate is the practice's own. Enter alone never agrees. */
export function CertificateForm({ servers, server }: { servers: Servers; server: ServerEntry }) {
  const { fingerprint, since } = server.certificate ?? { fingerprint: '', since: 0 };
  const cancel = () => servers.closeLoginForm();
  return (
    <Form className="certificate-form" onSubmit={cancel} onCancel={cancel}>
      <p>
        Server <b>{server.id}</b> sa od {day.format(since)} preukazuje iným certifikátom než doteraz, preto sa program k nemu nepripojil.
      </p>
      <p>
        Ak ste certifikát obnovili alebo server vymenili, nový certifikát prijmite. Ak o tom neviete, najprv sa opýtajte správcu servera:
        môže sa zaň vydávať iný počítač.
      </p>
      <p className="soft">Odtlačok nového certifikátu (SHA-256): {fingerprint}</p>
      <div className="buttons">
        <Button type="submit" variant="default" autoFocus>
          Zrušiť
        </Button>
        <Button onClick={() => takeCertificate(servers, server)}>Áno, prijať nový certifikát</Button>
      </div>
    </Form>
  );
}

/** Asks for user name and password in the tile of a server. */
export function LoginForm({ servers, server }: { servers: Servers; server: ServerEntry }) {
  const [email, setEmail] = useState(server.username ?? '');
  const [password, setPassword] = useState('');
  const field = useRef<HTMLInputElement>(null);
  const login = async (remember: boolean) => {
    await submitLogin(servers, { email, password }, remember);
    // A wrong password is there to be typed over, unless the next one is being typed already.
    if (document.activeElement === field.current && field.current?.value === password) field.current.select();
  };
  return (
    <Form className="login-form" onSubmit={() => login(false)} onCancel={() => servers.closeLoginForm()}>
      <TextInput
        placeholder="Užívateľ"
        aria-label="Užívateľ"
        autoFocus={!server.username}
        value={email}
        onChange={({ currentTarget }) => setEmail(currentTarget.value)}
      />
      <TextInput
        ref={field}
        type="password"
        autoComplete="new-password"
        placeholder="Heslo"
        aria-label="Heslo"
        autoFocus={Boolean(server.username)}
        value={password}
        onChange={({ currentTarget }) => setPassword(currentTarget.value)}
      />
      <div className="buttons">
        <Button variant="default" onClick={() => servers.closeLoginForm()}>
          Zrušiť
        </Button>
        <Button variant="default" onClick={() => login(true)}>
          Prihlásiť trvalo
        </Button>
        <Button type="submit">Prihlásiť</Button>
      </div>
    </Form>
  );
}
