/*
 * Holds the lists by which an app, a web page or a program name gets its category, and the hosts
 * whose text is held back. The lookups go through a table from the top and stop at the first row
 * with a match, so the order of rows decides when several fit: a program named "claude code" is
 * "ai", because that row stands above the "code" rows. The tables differ in how an entry is
 * compared: as a whole id, as the start of an id, as a domain or as a pattern.
 */
import { words } from '../text/word-lists.ts'
import type { AppCategory } from '../types.ts'

/**
 * Rows of pairs rather than an object with one key per category, because a category may need
 * several rows at different places, as "terminal" and "code" do in PROGRAM_NAMES. Merging such
 * rows would change which of them matches first.
 */
type Table = ReadonlyArray<readonly [AppCategory, string[]]>

/**
 * Compared as whole strings, capitals included, so each edition of an app needs its own entry
 * unless a prefix below covers it. This lookup runs before the one by host: a browser listed here
 * would get one category for all its pages, and WEB_HOSTS would no longer count for it.
 */
export const BUNDLE_IDS: Table = [
  [
    'chat',
    words(`com.tinyspeck.slackmacgap com.hnc.Discord net.whatsapp.WhatsApp com.apple.MobileSMS
      jp.naver.line.mac com.tdesktop.Telegram`),
  ],
  [
    'code',
    words(`com.google.antigravity com.google.antigravity-ide com.todesktop.230313mzl4w4u92
      com.microsoft.VSCode com.microsoft.VSCodeInsiders com.vscodium com.vscodium.VSCodiumInsiders
      com.visualstudio.code.oss com.exafunction.windsurf com.codeium.windsurf dev.zed.Zed dev.zed.Zed-Preview
      dev.zed.Zed-Nightly com.trae.app com.panic.Nova com.sublimetext.4 com.sublimetext.3 com.sublimetext.2
      com.sublimemerge com.barebones.bbedit com.coteditor.CotEditor org.vim.MacVim org.gnu.Emacs
      com.neovide.neovide com.google.android.studio com.apple.dt.Xcode ai.opencode.desktop
      com.macromates.TextMate com.macromates.TextMate.preview com.rstudio.desktop org.rstudio.RStudio
      org.jupyter.jupyterlab-desktop com.posit.positron`),
  ],
  [
    'terminal',
    words(`com.apple.Terminal com.googlecode.iterm2 co.zeit.hyper org.tabby dev.warp.Warp-Stable
      dev.warp.Warp-Preview dev.warp.Warp com.mitchellh.ghostty org.alacritty io.alacritty net.kovidgoyal.kitty
      com.github.wez.wezterm com.raphaelamorim.rio com.termius-dmg.mac com.termius.mac org.tabby.Tabby
      com.vandyke.SecureCRT com.lemonmojo.RoyalTSX.App com.panic.Prompt3 com.panic.prompt.3`),
  ],
  ['email', words('com.apple.mail com.microsoft.Outlook')],
  ['notes', words('com.apple.Notes md.obsidian com.apple.TextEdit')],
  ['docs', words('com.apple.iWork.Pages com.microsoft.Word')],
  ['ai', words('com.openai.chat com.anthropic.claudefordesktop ai.perplexity.mac')],
]

/**
 * Tried only after the exact ids and the host have given nothing. A final dot limits a prefix to
 * whole parts of an id: "com.jetbrains." covers com.jetbrains.goland, but not an id that goes on
 * with other letters after "jetbrains". The entry for Android Studio has no final dot, so it also
 * covers ids that merely continue it.
 */
export const BUNDLE_PREFIXES: Table = [
  ['code', words('com.jetbrains. com.google.android.studio dev.zed. com.sublimetext.')],
  ['terminal', words('dev.warp.')],
]

/** Each with its sub-domains. */
export const WEB_HOSTS: Table = [
  [
    'chat',
    words(`web.whatsapp.com slack.com discord.com messenger.com teams.microsoft.com teams.live.com
      web.telegram.org chat.google.com line.me instagram.com`),
  ],
  [
    'ai',
    words(`chatgpt.com chat.openai.com claude.ai gemini.google.com aistudio.google.com notebooklm.google.com
      perplexity.ai copilot.microsoft.com grok.com chat.deepseek.com chat.mistral.ai poe.com`),
  ],
  [
    'email',
    words(`mail.google.com outlook.live.com outlook.office.com outlook.office365.com mail.yahoo.com
      mail.proton.me fastmail.com`),
  ],
  ['docs', words('docs.google.com')],
  ['notes', words('notion.so notion.site')],
  [
    'terminal',
    words(`shell.cloud.google.com ssh.cloud.google.com console.cloud.google.com console.aws.amazon.com
      shell.azure.com portal.azure.com`),
  ],
  [
    'code',
    words(`github.dev githubpreview.dev vscode.dev codespaces.new replit.com replit.dev codesandbox.io
      csb.app stackblitz.com gitpod.io glitch.com codepen.io jsfiddle.net colab.research.google.com kaggle.com
      leetcode.com play.rust-lang.org go.dev`),
  ],
]

export const DEVELOPER_HOSTS = words(`github.com gist.github.com gitlab.com bitbucket.org supabase.com
  dash.cloudflare.com one.dash.cloudflare.com vercel.com netlify.com app.netlify.com render.com railway.app fly.io
  console.firebase.google.com lovable.dev bolt.new v0.dev v0.app huggingface.co localhost`)

/** Patterns, tried in this order. */
export const PROGRAM_NAMES: Table = [
  ['chat', words('slack discord whatsapp telegram line messages teams signal messenger')],
  ['ai', words('chatgpt claude')],
  ['email', words('outlook thunderbird mail spark superhuman')],
  [
    'terminal',
    words(String.raw`securecrt royal\s?tsx? prompt\s?3? cmux ubuntu debian kali opensuse wslhost
      windowsterminalpreview windowsterminalcanary`),
  ],
  [
    'code',
    words(
      'textmate rstudio jupyterlab jupyter jupyterlab-desktop positron spyder dbeaver tableplus datagrip',
    ),
  ],
  [
    'terminal',
    words(`terminal windowsterminal wt openconsole conhost iterm iterm2 warp ghostty alacritty kitty
      powershell pwsh cmd wezterm wezterm-gui hyper tabby rio mintty conemu conemu64 cmder putty kitty_portable
      mobaxterm termius wsl bash zsh`),
  ],
  // those of Linux: a pasted line break would run the line
  [
    'terminal',
    words(`u?xterm u?rxvt konsole [lq]terminal terminator tilix terminology guake yakuake kgx ptyxis st sakura
      roxterm tilda mlterm lilyterm blackbox cool-retro-term`),
  ],
  ['code', words('jetbrains codium gvim geany kate kdevelop qtcreator eclipse gnome-builder')],
  [
    'code',
    words(String.raw`code vscodium cursor windsurf antigravity trae xcode zed nova bbedit coteditor macvim emacs
      neovide idea64 pycharm pycharm64 webstorm webstorm64 goland goland64 clion clion64 rider rider64 phpstorm
      phpstorm64 rubymine rubymine64 datagrip64 rustrover rustrover64 fleet studio64 android\sstudio devenv
      sublime_text sublime\stext notepad\+\+`),
  ],
  ['notes', words('notes obsidian notion bear onenote notepad textedit tavrine')],
  ['docs', words('winword word pages docs')],
]
