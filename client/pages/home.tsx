import { useSelector } from 'react-redux';
import { describeIdentity } from '#libs/identity-info';
import { versionText } from '#libs/version';
import { selCurrentUser, selCurrentUserIdentity } from '#reducers/current-user';

/** Who works here, for whom, and on which server. */
export default function Home() {
  const { userName, serverName, serverVersion } = useSelector(selCurrentUser);
  const identity = useSelector(selCurrentUserIdentity);
  const shown = identity && describeIdentity(identity);
  const rows = [
    ['Lekár', shown?.printLabel],
    ['Odbornosť', shown?.specialization],
    ['PZS', identity && `${identity.info.pzs.name} [${identity.info.pzs.code}]`],
    ['Užívateľ', userName],
    ['Server', `${serverName}, verzia ${serverVersion}`],
    ['Program', `Vesk UI ${versionText()}`],
  ];
  return (
    <section className="panel home">
      <h2>{shown?.name ?? userName}</h2>
      <dl>
        {rows.map(
          ([label, value]) =>
            value && (
              <div key={label}>
                <dt>{label}</dt>
                <dd>{value}</dd>
              </div>
            ),
        )}
      </dl>
    </section>
  );
}
