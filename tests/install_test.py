"""install_test.py BUILD: installs both components into a temporary folder, and checks the paths in the installed files and
in the packages' scripts."""

import os
import re
import subprocess
import sys
from pathlib import Path
from tempfile import TemporaryDirectory

build = sys.argv[1]
faults = []
with TemporaryDirectory() as root:
    for component in "app", "relay":
        install = ["cmake", "--install", build, "--component", component, "--prefix", "/usr"]
        subprocess.run(install, env=os.environ | {"DESTDIR": root}, stdout=subprocess.DEVNULL, check=True)
    installed = [path for path in Path(root).rglob("*") if not path.is_dir()]
    faults += [f"{path} is a broken link" for path in installed if not path.exists()]
    scripts = list((Path(__file__).parent.parent / "deploy").glob("*/debian/*"))
    texts = [path for path in installed if path.suffix in (".conf", ".desktop", ".env", ".service")]
    for path in scripts + texts:
        for place in re.findall(r"/usr/[\w./-]*quillomar[\w./-]*", path.read_text(), re.IGNORECASE):
            if not Path(root + place).exists():
                faults.append(f"{path}: {place} doesn't exist")
    faults += [f"{path} has a syntax error" for path in scripts if subprocess.run(["sh", "-n", path]).returncode]

sys.exit("\n".join(faults) or 0)
