import logo from 'shared/logo.svg';

/** Shown without a login. */
export const Login = () => (
  <main className="panel">
    <img src={logo} alt="" width="45" height="40" />
    <p>Prihlásiť sa dá zatiaľ len v programe Vesk.</p>
  </main>
);
