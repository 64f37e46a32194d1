import { PassThrough } from 'node:stream';
import { powershell } from '#shell/desktop/powershell';
import type { System } from '#shell/desktop/system';
import type { Desktop, MenuItem, Tray } from '#shell/types';

/**
 * Shows the icon as long as its input lasts. Each line of it is a new menu; each line that it says is a click on the
 * icon, or the number of the chosen item with the keys that were held.
 */
const TRAY_CLASS = `using System; using System.Collections.Generic; using System.Drawing; using System.Threading; using System.Web.Script.Serialization; using System.Windows.Forms;
public static class Tray {
  static void Say(string line) { Console.Out.WriteLine(line); Console.Out.Flush(); }
  static T Get<T>(Dictionary<string, object> item, string key, T otherwise) { return item.ContainsKey(key) ? (T)item[key] : otherwise; }
  static void Fill(ToolStripItemCollection menu, object items) {
    menu.Clear();
    foreach (Dictionary<string, object> item in (System.Collections.IEnumerable)items) {
      if (Get(item, "type", "") == "separator") { menu.Add(new ToolStripSeparator()); continue; }
      var entry = new ToolStripMenuItem(Get(item, "label", "").Replace("&", "&&"));
      entry.Enabled = Get(item, "enabled", true);
      entry.Checked = Get(item, "checked", false);
      int id = Get(item, "id", 0);
      if (item.ContainsKey("submenu")) Fill(entry.DropDownItems, item["submenu"]);
      else entry.Click += delegate { Say(id + " " + (Control.ModifierKeys & (Keys.Shift | Keys.Control))); };
      menu.Add(entry);
    }
  }
  public static void Run(string title, string icon) {
    var menu = new ContextMenuStrip();
    var owner = menu.Handle; // ties the menu to this thread, which the reading one calls
    using (var tray = new NotifyIcon { Text = title, Icon = new Icon(icon), ContextMenuStrip = menu, Visible = true }) {
      tray.MouseClick += delegate(object sender, MouseEventArgs click) { if (click.Button == MouseButtons.Left) Say("activate"); };
      var reader = new Thread(delegate() {
        for (string line = Console.In.ReadLine(); line != null; line = Console.In.ReadLine()) {
          var items = new JavaScriptSerializer().DeserializeObject(line);
          menu.Invoke(new Action(delegate { Fill(menu.Items, items); }));
        }
        menu.Invoke(new Action(Application.ExitThread));
      });
      reader.IsBackground = true;
      reader.Start();
      Application.Run();
    }
  }
}`;

const SCRIPT = `Add-Type -ReferencedAssemblies 'System.Windows.Forms', 'System.Drawing', 'System.Web.Extensions' -TypeDefinition @'
${TRAY_CLASS}
'@
[Tray]::Run($request.title, $request.icon)`;

/** An icon beside the clock, held by a program of its own that ends with this one. */
export function createWindowsTray(system: System, { title, icon, onActivate }: Parameters<Desktop['tray']>[0]): Tray {
  const menus = new PassThrough();
  let items: MenuItem[] = [];
  const numbered = ({ submenu, ...item }: MenuItem): object => {
    const id = items.push(item) - 1;
    return { ...item, id, ...(submenu && { submenu: submenu.map(numbered) }) };
  };
  const onLine = (line: string) => {
    if (line === 'activate') return onActivate();
    const [, id, keys = ''] = /^(\d+) (.*)$/.exec(line) ?? [];
    if (id) items[Number(id)]?.click?.({ shift: keys.includes('Shift'), ctrl: keys.includes('Control') });
  };
  const ended = powershell(system, SCRIPT, { title, icon }, { input: menus, onLine });
  return {
    setMenu(menu) {
      items = [];
      // The program reads another code page: what it doesn't know is written by its number.
      const escaped = JSON.stringify(menu.map(numbered)).replace(
        /[^ -~]/g,
        (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
      );
      menus.write(`${escaped}\n`);
    },
    async close() {
      menus.end();
      await ended;
    },
  };
}
